import { useMinWidth } from '#ui/index.ts';

export const PATTERN_C_SPLIT_MIN = 768;

export const REGISTER_ROUTE = '/(tabs)/store';
export const CART_ROUTE = '/cart';
export const CHECKOUT_ROUTE = '/checkout';

/** True where the cart stands beside the goods. The panel's widths are `--cart-panel`. */
export const useTillSplit = (): boolean => useMinWidth(PATTERN_C_SPLIT_MIN);
