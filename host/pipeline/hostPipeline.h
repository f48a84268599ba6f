/*
 * Plays the print pipeline for a single filter, with objects that are plain members of
 * hostPipeline. initialize() hands over the streams, the bag and the control; from the streams the
 * filter requests the reader and the writer, which lead to the job's spool and port. Streams and
 * Bag refer back to their pipeline, so a copied hostPipeline would still point at the first one.
 */
#pragma once

#include "common/cmnString.h"
#include "common/stream/cmnStream.h"
#include "platform/palPipeline.h"
#include "platform/palPrinter.h"

// An interface whose object belongs to somebody who outlives all its users. It counts references only to show that
// they were given back.
template <class Interface>
class hostObject : public Interface {
public:
    // Knows just its own interface and IUnknown. For another id, `object` is left untouched.
    palResult QueryInterface(const palGuid_t& id, void** object) override {
        return id == Interface::kId || id == IUnknown::kId ? handOut(object) : kPalNoInterface;
    }
    uint32_t AddRef() override { return ++references_; }
    // Reaching 0 deletes nothing, because the object is part of its owner.
    uint32_t Release() override { return --references_; }

    palResult handOut(void** object) {
        *object = static_cast<Interface*>(this);
        // The receiver gets a reference of its own and has to release it.
        AddRef();
        return kPalSuccess;
    }
    uint32_t references() const { return references_; }

private:
    uint32_t references_ = 0;
};

// What a spooler knows of a job. The printer and the user may be null.
struct hostJob_t {
    // Both streams are held by reference and must outlive this record and a pipeline made from it.
    cmnStream& spool;
    cmnStream& port;
    const palPrinter* printer = nullptr;
    const palToken* user = nullptr;
    uint32_t id = 1;
    cmnString printerName = u"xpsprint";
};

// A print filter pipeline of one filter, which it must outlive.
class hostPipeline {
public:
    explicit hostPipeline(const hostJob_t& job) : job_(job) {}

    palResult initialize(IPrintPipelineFilter& filter) { return filter.InitializeFilter(&streams_, &bag_, &control_); }

    // What the filter has told the pipeline.
    bool writerClosed() const { return writer_.closed; }
    bool finished() const { return control_.finished; }
    // Stays kPalSuccess until a shutdown is requested, so success alone does not tell whether
    // there was a request.
    palResult shutdownReason() const { return control_.reason; }
    uint32_t references() const;

private:
    struct Reader final : hostObject<IPrintReadStream> {
        explicit Reader(cmnStream& stream) : spool(stream) {}
        palResult Seek(int64_t offset, palSeekOrigin origin, uint64_t* position) override;
        palResult ReadBytes(void* buffer, uint32_t length, uint32_t* got, bool* endOfFile) override;
        cmnStream& spool;
    };

    struct Writer final : hostObject<IPrintWriteStream> {
        explicit Writer(cmnStream& stream) : port(stream) {}
        palResult WriteBytes(const void* buffer, uint32_t length, uint32_t* written) override;
        // Merely noted. The port stays open for its owner, who closes it and learns whether that
        // worked.
        void Close() override { closed = true; }
        cmnStream& port;
        bool closed = false;
    };

    struct Streams final : hostObject<IInterFilterCommunicator> {
        explicit Streams(hostPipeline& owner) : pipeline(owner) {}
        // Each request gives the same reader, so all holders share the spool's one position. The
        // writer is shared likewise.
        palResult RequestReader(void** reader) override { return pipeline.reader_.handOut(reader); }
        palResult RequestWriter(void** writer) override { return pipeline.writer_.handOut(writer); }
        hostPipeline& pipeline;
    };

    struct Bag final : hostObject<IPrintPipelinePropertyBag> {
        explicit Bag(hostPipeline& owner) : pipeline(owner) {}
        palResult GetProperty(const char16_t* name, palVariant* value) override;
        hostPipeline& pipeline;
    };

    struct Control final : hostObject<IPrintPipelineManagerControl> {
        palResult RequestShutdown(palResult why) override;
        palResult FilterFinished() override;
        palResult reason = kPalSuccess;
        bool finished = false;
    };

    // Adds nothing to hostObject; it gives the ProgressReport property an object to name.
    struct Report final : hostObject<IPrintPipelineProgressReport> {};

    // Must stay ahead of the reader and the writer: members are initialised in the order of
    // declaration, and those two take their streams from it.
    hostJob_t job_;
    Reader reader_{job_.spool};
    Writer writer_{job_.port};
    Streams streams_{*this};
    Bag bag_{*this};
    Control control_;
    Report report_;
};
