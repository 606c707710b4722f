export const MERCHANT_RADIUS = { card: 18, panel: 20, button: 999, iconWell: 14, input: 12 } as const;

export const merchantSoftShadow = '0 6px 14px color-mix(in srgb, var(--neutral-strong) 7%, transparent)';

/** From left to right. Both ends are shaded, so that white words can be read on them in either theme. */
export function merchantGradientColors(dark: boolean): [string, string] {
  const [plain, strong] = ['var(--primary-fill)', 'color-mix(in srgb, var(--primary-fill) 80%, black)'];
  return dark ? [plain, strong] : [strong, plain];
}
