import type { MouseEvent } from 'react';

/** Each sheet has its big button where the one before had its own: the second half of a double tap is not for it. */
export const onSinglePress = (press: () => void) => (event: MouseEvent) => {
  if (event.detail !== 2) press();
};
