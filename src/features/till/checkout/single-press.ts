import type { MouseEvent } from 'react';

/** Each sheet's main button is where the previous sheet's was, so the second half of a double tap is ignored. */
export const onSinglePress = (press: () => void) => (event: MouseEvent) => {
  if (event.detail !== 2) press();
};
