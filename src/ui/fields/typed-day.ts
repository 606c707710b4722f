// A day as it is typed here, 31/03/2026, and as it is stored, 2026-03-31.

const STORED = /^(\d{4})-(\d\d)-(\d\d)$/;

export const showDay = (day: string): string => day.replace(STORED, '$3/$2/$1');

/** Adds the slashes, which a phone's number pad lacks. An edit in the middle is left alone, or the caret would jump. */
export function shapeTypedDay(typed: string, before: string): string {
  const text = showDay(typed.trim()).replace(/\D+/g, '/');
  if (text.includes('/') && !text.startsWith(before)) return text;
  return text
    .replace(/^(\d\d)(\d)/, '$1/$2')
    .replace(/^(\d+\/\d\d)(\d)/, '$1/$2')
    .replace(/^(\d+\/\d+\/\d{4}).+/, '$1');
}

/** Empty unless the text is a day of the calendar. */
export function readTypedDay(text: string): string {
  const [, day, month, year] = /^(\d\d?)\/(\d\d?)\/([1-9]\d{3})$/.exec(text) ?? [];
  if (!day || !month) return '';
  const stored = `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  // 31/02 rolls over into March.
  return new Date(stored).getUTCDate() === Number(day) ? stored : '';
}

/** Only once typing has ended: before that, "20" may be the start of 2026. */
export const completeYear = (text: string): string =>
  text.replace(/^(\d+\/\d+\/)(\d\d)$/, (_, start, year) => `${start}20${year}`);
