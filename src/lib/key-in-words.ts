/** "partially_paid" as "Partially paid". */
export function keyInWords(key: string): string {
  const words = key.replaceAll('_', ' ');
  return words.charAt(0).toUpperCase() + words.slice(1);
}
