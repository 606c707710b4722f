import { encode } from 'uqr';

/** The modules of a QR symbol row by row, true for dark, without a quiet zone. Throws when the text is too long. */
export const toQR = (text: string, ecc: 'L' | 'M' = 'M'): boolean[] =>
  encode([...new TextEncoder().encode(text)], { ecc, border: 0 }).data.flat();

/** An SVG of the symbol, `size` pixels square. Whoever shows it leaves white space around it. */
export function qrDataUrl(text: string, size = 180): string {
  const modules = toQR(text);
  const side = Math.sqrt(modules.length);
  const squares = modules.map((dark, at) => (dark ? `M${at % side} ${Math.floor(at / side)}h1v1h-1z` : '')).join('');
  const svg =
    `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 ${side} ${side}" ` +
    `shape-rendering="crispEdges"><rect width="100%" height="100%" fill="#fff"/><path d="${squares}" fill="#000"/></svg>`;
  return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`;
}
