/** Drops repeated words: "Accra Accra" becomes "Accra". */
function tidyPart(part: string): string {
  const words = part.trim().split(/\s+/);
  const repeatsOneWord = new Set(words.map((word) => word.toLowerCase())).size === 1;
  return words.slice(0, repeatsOneWord ? 1 : undefined).join(' ');
}

/** One line, in which no part of the address stands twice. */
export function formatReceiptAddress(address: string | null | undefined): string | undefined {
  const parts = new Map<string, string>();
  for (const part of (address ?? '').split(/[,;\n·•]+/).map(tidyPart)) {
    if (part && !parts.has(part.toLowerCase())) parts.set(part.toLowerCase(), part);
  }
  return [...parts.values()].join(', ') || undefined;
}

export const joinReceiptAddress = (parts: readonly unknown[]): string | undefined =>
  formatReceiptAddress(parts.filter((part) => typeof part === 'string').join(', '));
