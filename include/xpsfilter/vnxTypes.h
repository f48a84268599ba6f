/* What the families of exported helpers share: result codes and the description of a block of input data. */
#pragma once

#include <xpsfilter/abi.h>
#include <xpsfilter/resources.h>

/* A file that cannot be mapped gives the system's own, positive, error number instead. */
#define VNX_ERR_SUCCESS 0
#define VNX_ERR_UNSPECIFIED (-1)
#define VNX_ERR_OUTOFMEMORY (-3)
#define VNX_ERR_INVALIDPARAM (-4)
#define VNX_ERR_BUFTOOSMALL (-5)
#define VNX_ERR_WRITEFAILURE (-6)
#define VNX_ERR_BADFILE (-7)
#define VNX_ERR_CMS (-9)
#define VNX_ERR_UNSUPPORTED (-10)
#define VNX_ERR_FILENOTFOUND (-128)
#define VNX_ERR_INVALIDFORMAT (-129)
#define VNX_ERR_READFAILURE (-130)
#define VNX_ERR_CMMPROFILE (-131)
#define VNX_ERR_CMMWORLD (-132)
#define VNX_ERR_CMMIMAGE (-133)
#define VNX_ERR_CMMAPPLY (-134)
#define VNX_ERR_BADFORMAT (-256)

/* VnxDataSource_t.kind, and what `data` is for it. */
#define VNX_SOURCE_MEMORY 0u     /* the bytes */
#define VNX_SOURCE_RESOURCE 1u   /* the module that holds the resource; 8-bit type and name */
#define VNX_SOURCE_FILE 2u       /* an 8-bit path */
#define VNX_SOURCE_PROFILE 3u    /* a VnxCmmProfile_t */
#define VNX_SOURCE_RESOURCE_A 4u /* as VNX_SOURCE_RESOURCE */
#define VNX_SOURCE_RESOURCE_W 5u /* the module; UTF-16 type and name */

typedef struct VnxDataSource_t {
    uint32_t kind;
    const void* data;
    uint32_t size; /* of memory */
    const void* resourceType;
    const void* resourceName; /* a string, or a number up to 0xFFFF */
} VnxDataSource_t;
VNX_CHECK_SIZE(VnxDataSource_t, 40);
VNX_CHECK_OFFSET(VnxDataSource_t, size, 16);
VNX_CHECK_OFFSET(VnxDataSource_t, resourceName, 32);
