export const MERCHANT_RADIUS = { card: 18, panel: 20, button: 999, iconWell: 14, input: 12 } as const;

export const merchantSoftShadow = '0 6px 14px color-mix(in srgb, var(--neutral-strong) 7%, transparent)';

/** From left to right. Both ends are shaded, so that white words can be read on them in either theme. */
export function merchantGradientColors(dark: boolean): [string, string] {
  // Not `--primary-fill`: in the dark theme that is a background of two layers, which no gradient takes as a colour.
  const shade = (percent: number) => `color-mix(in srgb, var(--primary) ${percent}%, black)`;
  return dark ? [shade(66), shade(52)] : [shade(80), shade(100)];
}
