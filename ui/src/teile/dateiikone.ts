const IKONEN: [RegExp, string][] = [
  [/\.pdf$/i, "file-pdf"],
  [/\.(docx?|docm|odt|rtf)$/i, "file-doc"],
  [/\.(xlsx?|xlsm|ods|csv)$/i, "file-xls"],
  [/\.(pptx?|odp)$/i, "file-ppt"],
  [/\.(png|jpe?g|gif|bmp|webp|svg|heic)$/i, "file-image"],
  [/\.(mp4|m4v|webm|ogv|mov)$/i, "file-video"],
  [/\.(zip|7z|rar|gz|tar)$/i, "file-zip"],
  [/\.(eml|msg)$/i, "envelope-simple"],
  [/\.(ics|vcf)$/i, "calendar-blank"],
  [/\.txt$/i, "file-text"],
];

export function dateiikone(name: string): string {
  return IKONEN.find(([muster]) => muster.test(name))?.[1] ?? "file";
}
