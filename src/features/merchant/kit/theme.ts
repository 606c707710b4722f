import { useLayoutEffect } from 'react';
import { useThemeStore } from '#ui/index.ts';

export const MERCHANT_RADIUS = { card: 18, panel: 20, button: 999, iconWell: 14, input: 12 } as const;

export const merchantSoftShadow = '0 6px 14px color-mix(in srgb, var(--neutral-strong) 7%, transparent)';

/** From left to right. Under white words they need `--primary-shade`, as every fill of the theme. */
export function merchantGradientColors(dark: boolean): [string, string] {
  return dark ? ['var(--primary)', 'var(--primary-strong)'] : ['var(--primary-strong)', 'var(--primary)'];
}

export function merchantButtonFill(dark: boolean): string {
  const shade = 'linear-gradient(var(--primary-shade) 0 0) border-box';
  return `${shade}, linear-gradient(to right, ${merchantGradientColors(dark).join()}) border-box`;
}

/** Gives every primary button the workspace's fill while it is open, those in its dialogs too. */
export function useMerchantButtons(): void {
  const dark = useThemeStore((theme) => theme.mode === 'dark');
  useLayoutEffect(() => {
    const { style } = document.documentElement;
    style.setProperty('--button-fill', merchantButtonFill(dark));
    return () => void style.removeProperty('--button-fill');
  }, [dark]);
}
