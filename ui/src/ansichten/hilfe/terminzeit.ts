const TAGE = ["so", "mo", "di", "mi", "do", "fr", "sa"];

/** "Di 14:00–15:00" on the next such weekday; null when the text has another form. */
export function terminzeit(text: string, jetzt = Date.now()): { beginnMs: number; endeMs: number } | null {
  const m = /^\s*(so|mo|di|mi|do|fr|sa)\p{L}*\.?,?\s+(\d{1,2}):(\d\d)\s*[–-]\s*(\d{1,2}):(\d\d)/iu.exec(text);
  if (!m) return null;
  const [beginnStunde, beginnMinute, endeStunde, endeMinute] = m.slice(2).map(Number) as [
    number,
    number,
    number,
    number,
  ];
  if (beginnStunde > 23 || endeStunde > 24 || beginnMinute > 59 || endeMinute > 59) return null;
  const beginn = new Date(jetzt);
  beginn.setHours(beginnStunde, beginnMinute, 0, 0);
  let tage = (TAGE.indexOf(m[1]!.toLowerCase()) - beginn.getDay() + 7) % 7;
  if (tage === 0 && beginn.getTime() <= jetzt) tage = 7;
  beginn.setDate(beginn.getDate() + tage);
  const ende = new Date(beginn);
  ende.setHours(endeStunde, endeMinute);
  return ende > beginn ? { beginnMs: beginn.getTime(), endeMs: ende.getTime() } : null;
}
