/* What every public header shares: linkage, export marks and compile-time checks of record layouts.
 *
 * The headers of this folder are plain C11 (and C++) and need nothing but the C library. An output module includes
 * <xpsfilter/vnoModule.h>, which brings in the rest. */
#pragma once

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
#define VNX_BEGIN_DECLS extern "C" {
#define VNX_END_DECLS }
#define VNX_STATIC_ASSERT static_assert
#else
#define VNX_BEGIN_DECLS
#define VNX_END_DECLS
#define VNX_STATIC_ASSERT _Static_assert
#endif

/* A function that the filter library exports. */
#define VNX_API __attribute__((visibility("default")))
/* A function that an output module exports. */
#define VNO_API __attribute__((visibility("default")))

#define VNX_CHECK_SIZE(type, size) VNX_STATIC_ASSERT(sizeof(type) == (size), "size of " #type)
#define VNX_CHECK_OFFSET(type, field, offset) \
    VNX_STATIC_ASSERT(offsetof(type, field) == (offset), "offset of " #type "." #field)
