# xps_page_package(<output.xps> PAGE <markup> FONTS <file name>... [NOTICES <file>...])
#
# Zips one FixedPage into an XPS package at build time. The fonts are looked up among the installed ones, and the
# page finds them as /Fonts/<file name>. Notices, such as a font's licence, go in beside them.
function(xps_page_package output)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "PAGE" "FONTS;NOTICES")
  get_filename_component(name "${output}" NAME_WE)
  get_filename_component(page "${arg_PAGE}" ABSOLUTE)
  set(root "${CMAKE_CURRENT_BINARY_DIR}/${name}.package")
  set(xps "http://schemas.microsoft.com/xps/2005/06")
  set(opc "http://schemas.openxmlformats.org/package/2006")

  set(inputs "${page}")
  set(copies COMMAND "${CMAKE_COMMAND}" -E copy "${page}" Page.fpage)
  set(members "")
  set(required "")
  foreach(font IN LISTS arg_FONTS)
    string(MAKE_C_IDENTIFIER "${font}" id)
    find_file(XPS_FONT_${id} "${font}" REQUIRED PATHS /usr/share/fonts/truetype PATH_SUFFIXES dejavu liberation)
    list(APPEND inputs "${XPS_FONT_${id}}")
    list(APPEND copies COMMAND "${CMAKE_COMMAND}" -E copy "${XPS_FONT_${id}}" "Fonts/${font}")
    list(APPEND members "Fonts/${font}")
    string(APPEND required "<Relationship Id='${id}' Type='${xps}/required-resource' Target='/Fonts/${font}'/>")
  endforeach()
  foreach(notice IN LISTS arg_NOTICES)
    get_filename_component(notice "${notice}" ABSOLUTE)
    get_filename_component(stem "${notice}" NAME_WE)
    list(APPEND inputs "${notice}")
    list(APPEND copies COMMAND "${CMAKE_COMMAND}" -E copy "${notice}" "Fonts/${stem}.txt")
    list(APPEND members "Fonts/${stem}.txt")
  endforeach()

  file(CONFIGURE OUTPUT "${root}/[Content_Types].xml" CONTENT "<Types xmlns='${opc}/content-types'>
<Default Extension='rels' ContentType='application/vnd.openxmlformats-package.relationships+xml'/>
<Default Extension='fdseq' ContentType='application/vnd.ms-package.xps-fixeddocumentsequence+xml'/>
<Default Extension='fdoc' ContentType='application/vnd.ms-package.xps-fixeddocument+xml'/>
<Default Extension='fpage' ContentType='application/vnd.ms-package.xps-fixedpage+xml'/>
<Default Extension='ttf' ContentType='application/vnd.ms-opentype'/>
<Default Extension='txt' ContentType='text/plain'/></Types>")
  file(CONFIGURE OUTPUT "${root}/_rels/.rels" CONTENT "<Relationships xmlns='${opc}/relationships'>
<Relationship Id='start' Type='${xps}/fixedrepresentation' Target='/Job.fdseq'/></Relationships>")
  file(CONFIGURE OUTPUT "${root}/Job.fdseq" CONTENT
       "<FixedDocumentSequence xmlns='${xps}'><DocumentReference Source='/Document.fdoc'/></FixedDocumentSequence>")
  file(CONFIGURE OUTPUT "${root}/Document.fdoc" CONTENT
       "<FixedDocument xmlns='${xps}'><PageContent Source='/Page.fpage'/></FixedDocument>")
  file(CONFIGURE OUTPUT "${root}/_rels/Page.fpage.rels" CONTENT
       "<Relationships xmlns='${opc}/relationships'>${required}</Relationships>")

  add_custom_command(
    OUTPUT "${output}"
    ${copies}
    COMMAND "${CMAKE_COMMAND}" -E tar cf "${output}" --format=zip --mtime=2026-01-01 "[Content_Types].xml" _rels/.rels
            Job.fdseq Document.fdoc _rels/Page.fpage.rels ${members} Page.fpage
    DEPENDS ${inputs} "${root}/_rels/Page.fpage.rels"
    WORKING_DIRECTORY "${root}"
    VERBATIM)
endfunction()
