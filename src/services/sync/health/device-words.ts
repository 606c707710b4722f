// The texts about uploads speak of "this phone". On a computer they say "this device".

const COMPUTER = /windows|macintosh|x11|cros/i;
const PHONE = /\b(this|the|another|two|other) phone(s?)\b(?! number)/gi;

export function inDeviceWords(text: string): string {
  const isComputer = COMPUTER.test(globalThis.navigator?.userAgent ?? '');
  return isComputer ? text.replace(PHONE, '$1 device$2') : text;
}

/** Each text of a choice or a question. */
export const allInDeviceWords = <Texts extends object>(texts: Texts): Texts =>
  Object.fromEntries(
    Object.entries(texts).map(([name, text]) => [name, typeof text === 'string' ? inDeviceWords(text) : text]),
  ) as Texts;
