const TINT_COUNT = 7;

export function avatarSeedHash(seed: string): number {
  let hash = 0;
  for (let i = 0; i < seed.length; i++) hash = (Math.imul(hash, 31) + seed.charCodeAt(i)) >>> 0;
  return hash;
}

/** The same seed has the same colours on every device; the theme decides their shade. */
export function getAvatarPalette(seed: string): { background: string; foreground: string } {
  const tint = avatarSeedHash(seed) % TINT_COUNT;
  return { background: `var(--tint-${tint})`, foreground: `var(--tint-${tint}-ink)` };
}

/** At most two capitals, or "?". Words that start with a figure or a sign don't count. */
export function getInitials(name: string): string {
  const [first, ...rest] = name.split(/\s+/).filter((word) => /^[a-z]/i.test(word));
  const last = rest.at(-1);
  const letters = first && last ? first.charAt(0) + last.charAt(0) : (first ?? name).replace(/[^a-z]/gi, '');
  return letters.slice(0, 2).toUpperCase() || '?';
}
