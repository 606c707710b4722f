import { useMinWidth } from '#ui/index.ts';

/** What a step must know of the window. Paddings and the card's width follow it in CSS. */
export function useSignupLayout() {
  const isWide = useMinWidth(768);
  return { isWide, isDesktop: useMinWidth(1024), canShowTwoColumns: isWide };
}
