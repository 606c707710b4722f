export type Tone = 'neutral' | 'primary' | 'success' | 'warning' | 'danger';

/** For dots, bars and icons. */
export const toneColor = (tone: Tone): string => `var(--${tone})`;

/** For words: the same hue, dark enough to read. */
export const toneInk = (tone: Tone): string => (tone === 'neutral' ? 'var(--neutral)' : `var(--${tone}-ink)`);
