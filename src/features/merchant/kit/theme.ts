export const MERCHANT_RADIUS = { card: 18, panel: 20, button: 999, iconWell: 14, input: 12 } as const;

export const merchantSoftShadow = '0 6px 14px color-mix(in srgb, var(--neutral-strong) 7%, transparent)';

/** From left to right. Under white words they need `--primary-shade`, as every fill of the theme. */
export function merchantGradientColors(dark: boolean): [string, string] {
  return dark ? ['var(--primary)', 'var(--primary-strong)'] : ['var(--primary-strong)', 'var(--primary)'];
}
