/* Status codes, query codes and flag families of the output-module interface. */
#pragma once

/* What a module entry returns. Any other value counts as UNSPECIFIED. */
#define VNO_ERR_SUCCESS 0
#define VNO_ERR_UNSPECIFIED (-1)
#define VNO_ERR_BADQUERY (-2) /* the module does not know this query: the filter uses its default */
#define VNO_ERR_OUTOFMEMORY (-3)
#define VNO_ERR_INVALIDPARAM (-4)
#define VNO_ERR_BUFTOOSMALL (-5) /* write the needed size; only SIDE_ORDER is asked again, once */
#define VNO_ERR_WRITEFAILURE (-6)
#define VNO_ERR_BADFILE (-7)
#define VNO_ERR_BADPRINTER (-8)
#define VNO_ERR_CMS (-9)
#define VNO_ERR_UNSUPPORTED (-10)
#define VNO_ERR_INCOMPATIBLE (-11)
#define VNO_ERR_CANCEL (-12)  /* cancels the job */
#define VNO_ERR_REDRIVE (-13) /* at the end of a sheet, a document or the job: run the whole job again */

/* Queries: input -> output; the answer assumed when the module does not know the query. One that has a capability or an
 * option of its own is asked only with that. */
#define VNO_QUERY_CAPS 1u                 /* -> u32 VNO_CAPS_; 0 */
#define VNO_QUERY_BAND_SIZE_MAX 2u        /* -> u32 bytes that one band may take; 0, no limit */
#define VNO_QUERY_TRANSPARENCY_MODE 3u    /* never asked */
#define VNO_QUERY_OPTIONS 4u              /* -> u32 VNO_OPTION_; 0 */
#define VNO_QUERY_MEDIA_FORMAT 5u         /* VnoMediaRequest_t -> VnoMediaFormat_t; portrait, 24-bit B,G,R */
#define VNO_QUERY_MANUAL_DUPLEX 6u        /* -> VnoManualDuplex_t; 0, 0 */
#define VNO_QUERY_BRUSH_SCALE_DPI 7u      /* -> u32 dpi; 96. Nothing uses the answer. */
#define VNO_QUERY_TRIM_ALIGNMENT 8u       /* VnoTrimRequest_t -> VnoRect_t of steps; 1, 1, 1, 1 */
#define VNO_QUERY_PEN_SCALE_DPI 9u        /* VnoResolution_t -> u32 dpi; half the smaller resolution */
#define VNO_QUERY_THINLINE_WIDTH 10u      /* -> u32; 2. Nothing uses the answer. */
#define VNO_QUERY_BAND_HEIGHT 11u         /* -> VnoBandHeight_t; 0, 0 */
#define VNO_QUERY_OVERSTRIKE_PCT 12u      /* -> u32 tenths of a percent; no overstrike */
#define VNO_QUERY_TRIM_OVERRIDE 13u       /* VnoTrimRequest_t -> VnoRect_t; the rectangle unchanged */
#define VNO_QUERY_SIDE_ORDER 14u          /* VnoSideOrder_t -> VnoSideOrder_t; the order unchanged */
#define VNO_QUERY_SIDE_MEDIA_OVERRIDE 15u /* as MEDIA_FORMAT, before each side */
#define VNO_QUERY_PROFILE_COMPATIBLE 16u  /* a profile's bytes -> nothing: SUCCESS says yes; no */
#define VNO_QUERY_TRACE_LEVEL 17u         /* -> u32; 0xAA03A8 */

/* The guide "Writing an output module" says what those without a comment do, and which others they need. */
#define VNO_CAPS_TRIM_BAND_TO_CONTENT 0x1u
#define VNO_CAPS_REPEAT_SHEET 0x2u
#define VNO_CAPS_REPEAT_DOC 0x4u
#define VNO_CAPS_OPT_GRAY 0x8u
#define VNO_CAPS_HETERO_BANDING 0x10u
#define VNO_CAPS_BAND_SKIP 0x20u
#define VNO_CAPS_OPT_BW 0x40u
#define VNO_CAPS_TRIM_SIDE_TO_CONTENT 0x80u
#define VNO_CAPS_TRIM_SIDE_TO_PRINTABLE 0x100u
#define VNO_CAPS_MANUAL_DUPLEX 0x200u /* a document's fronts come first, and then its backs */
#define VNO_CAPS_TRIM_LEFT 0x400u
#define VNO_CAPS_TRIM_RIGHT 0x800u
#define VNO_CAPS_TRIM_TOP 0x1000u
#define VNO_CAPS_TRIM_BOTTOM 0x2000u
#define VNO_CAPS_TRIM_ALIGN 0x4000u
#define VNO_CAPS_BAND_HEIGHT 0x8000u
#define VNO_CAPS_TRIM_OVERRIDE 0x10000u
#define VNO_CAPS_ORIENTED_MEDIA 0x20000u
#define VNO_CAPS_SMART_COLLATE 0x40000u
#define VNO_CAPS_PAGE_ACCOUNTING 0x80000u /* changes nothing */

#define VNO_OPTION_BRUSH_SCALE 0x1u
#define VNO_OPTION_IMAGE_HINTS 0x2u
#define VNO_OPTION_PEN_SCALE 0x4u
#define VNO_OPTION_THINLINE_HINTS 0x8u
#define VNO_OPTION_SIDE_ORDER 0x10u
#define VNO_OPTION_SIDE_MEDIA_OVERRIDE 0x20u
#define VNO_OPTION_APPDATA_HINTS 0x40u
#define VNO_OPTION_PRINT_TICKETS 0x80u
/* With a TAG option, images for textureImageEx have a second plane, of so many bits, that says what painted each pixel:
 * in 2 or 4 bits, 1 is text, 2 graphics and 3 an image; in 24, each of these has a byte for its share. */
#define VNO_OPTION_TAG2 0x100u
#define VNO_OPTION_TAG4 0x200u
#define VNO_OPTION_COLLECT_INSETS 0x400u
#define VNO_OPTION_TAG24 0x800u
#define VNO_OPTION_TRACE_LEVEL 0x1000u

/* What kind of object a colour, an image or a side holds. */
#define VNO_HINT_NONE 0x0u
#define VNO_HINT_TYPE_TEXT 0x1u
#define VNO_HINT_TYPE_GRAPHICS 0x2u
#define VNO_HINT_TYPE_PATTERN 0x4u
#define VNO_HINT_TYPE_IMAGE 0x8u
#define VNO_HINT_INFO_BW 0x1000u
#define VNO_HINT_INFO_GRAY 0x2000u
#define VNO_HINT_INFO_COLOR 0x4000u
#define VNO_HINT_INFO_THINLINE 0x8000u
#define VNO_HINT_INFO_APPDATA 0x10000u
#define VNO_HINT_INFO_TAGS 0x20000u

/* The one-byte hint of the entries that have no hint pair. */
#define VNO_CLRHINT_NONE 0x0u
#define VNO_CLRHINT_TEXT 0x1u
#define VNO_CLRHINT_GRAPHICS 0x2u
#define VNO_CLRHINT_PATTERN 0x4u
#define VNO_CLRHINT_IMAGE 0x8u
#define VNO_CLRHINT_IMAGE_BW 0x10u
#define VNO_CLRHINT_THINLINE 0x10u
#define VNO_CLRHINT_IMAGE_GRAY 0x20u
#define VNO_CLRHINT_APPDATA 0x40u

/* VnoPlane_t.flags. In a texture, IMMEDIATE, WHITENESS, BLACKNESS and ERASURE count in this order.
 *
 * A tile (a colour's plane, or one with COLOR) repeats in planes of less than 8 bits. In deeper ones its first sample
 * counts.
 *
 * STATIC_MEM: the memory stays the module's. A tile of less than 8 bits must then be in native 32-bit words, the
 * leftmost pixel highest: on a little-endian machine, four bytes back to front. */
#define VNO_PLANE_IMMEDIATE 0x1u /* the value is in the record */
#define VNO_PLANE_STATIC_MEM 0x2u
#define VNO_PLANE_WHITENESS 0x4u /* white throughout */
#define VNO_PLANE_BLACKNESS 0x8u /* full ink throughout */
#define VNO_PLANE_ERASURE 0x10u  /* all bits set throughout: white on a WHITE_HI plane, ink on a BLACK_HI one */
#define VNO_PLANE_SOLID_EXT 0x20u
#define VNO_PLANE_16BIT 0x40u
#define VNO_PLANE_REVERSE 0x80u /* channels in reversed order */
#define VNO_PLANE_TAG 0x100u
#define VNO_PLANE_COLOR 0x200u /* the memory is a tile */

/* VnoRasterFormat_t.flags. A composite pixel with none of the three colour spaces is in the device's own. */
#define VNO_FORMAT_WHITE_HI 0x1u /* all bits set is white, also in planes without a flag of their own */
#define VNO_FORMAT_SRGB 0x2u     /* R,G,B */
#define VNO_FORMAT_SBGR 0x4u     /* B,G,R */
#define VNO_FORMAT_SGRAY 0x8u    /* one channel, 0 for black, on the curve of sRGB */
#define VNO_FORMAT_16BIT 0x10u   /* 16 bits a channel; only with colorConvertCmm and the textures' Ex entries */

/* VnoRasterPlane_t.flags: what a sample with all bits set means. Bands are cleared by it. */
#define VNO_FORMAT_PLANE_WHITE_HI 0x1u /* white: no ink */
#define VNO_FORMAT_PLANE_BLACK_HI 0x2u /* full ink */

/* VnoMediaFormat_t.flags */
#define VNO_MEDIA_MIRROR 0x1u
#define VNO_MEDIA_FORMAT1 0x2u
#define VNO_MEDIA_FORMAT2 0x4u
#define VNO_MEDIA_ROTATE_BACKS 0x8u

/* VnoJob_t.flags */
#define VNO_JOB_ERROR_PAGE 0x1u /* the job is the filter's own error page */
#define VNO_JOB_REDRIVE 0x2u    /* this run repeats the job after VNO_ERR_REDRIVE */

/* VnoColor_t.flags */
#define VNO_COLOR_16BIT 0x1u
#define VNO_COLOR_REVERSE 0x2u

#define VNO_DUPLEX_NONE 0u
#define VNO_DUPLEX_SHORT 1u
#define VNO_DUPLEX_LONG 2u

#define VNO_MANUAL_DUPLEX_REV_BACKS 0x1u
#define VNO_MANUAL_DUPLEX_BIN 0x2u
#define VNO_MANUAL_DUPLEX_REV_FRONTS 0x4u

#define VNO_BAND_HEIGHT_MULTIPLE 0x1u

#define VNO_NOTIFY_DUPLEX_FLIP 1 /* between the two passes of manual duplex */

/* VnoSideOrderEntry_t.flags */
#define VNO_SIDE_FRONT 0x1u
#define VNO_SIDE_BACK 0x2u
#define VNO_SIDE_FACE 0x3u
#define VNO_SIDE_BLANK 0x4u

/* VnoMediaFormat_t.feed. These spellings are part of the interface. */
#define VNO_FEEDEGE_EITHER 0u
#define VNO_FEEDEDGE_SHORT 1u
#define VNO_FEEDEGE_LONG 2u

#define VNO_DUPLEX_MODE_NORMAL 0u
#define VNO_DUPLEX_MODE_ROTATED 1u

#define VNO_OBJTYPE_UNKNOWN 0u
#define VNO_OBJTYPE_TEXT 1u
#define VNO_OBJTYPE_GRAPHICS 2u
#define VNO_OBJTYPE_IMAGE 8u

#define VNO_ICM_NONE 0u
#define VNO_ICM_SYSTEM 1u
#define VNO_ICM_DRIVER 2u
#define VNO_ICM_DEVICE 4u

/* VnoTransformFormat_t.sampleKind */
#define VNO_ITDT_INT 0u
#define VNO_ITDT_INT_SC 1u
#define VNO_ITDT_FLOAT 2u
#define VNO_ITDT_FIXEDPOINT 3u
#define VNO_ITDT_RGBE 4u

#define VNO_REM_ALL_ON 1u
#define VNO_REM_ALL_OFF 2u
