/* Resources of an output module. Wherever a helper asks for a module handle to load a resource from, a module passes
 * the address of a table of these records that ends with one whose type is null. A null handle stands for the filter's
 * own resources. */
#ifndef XPSFILTER_RESOURCES_H
#define XPSFILTER_RESOURCES_H

#include <stddef.h>
#include <stdint.h>

/* A number below 65536, given in place of a type or a name. */
#define VNX_RESOURCE_ID(id) ((const char*)(uintptr_t)(uint16_t)(id))

typedef struct VnxResource_t {
    const char* type; /* texts compare without regard to case */
    const char* name;
    const void* data; /* valid for as long as the module is loaded */
    size_t size;
} VnxResource_t;

#endif
