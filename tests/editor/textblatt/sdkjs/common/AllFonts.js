window["__fonts_files"] = [
];
window["__fonts_infos"] = [
["Systemschrift",-1,-1,-1,-1,-1,-1,-1,-1],
];
window["g_fonts_selection_bin"] = "AAAAAA==";
