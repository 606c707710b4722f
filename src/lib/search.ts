/** Whether one of the texts holds what was typed, in any case. */
export function holdsSearch(search: string, ...texts: (string | null | undefined)[]): boolean {
  const query = search.trim().toLowerCase();
  return !query || texts.some((text) => text?.toLowerCase().includes(query));
}
