/*
 * Sets width limits; 599 still counts as narrow, 600 does not.
 */
import { useMinWidth } from '#ui/index.ts';

export const UOM_NARROW_MAX = 599;
export const UOM_CHANNEL_STACK_MAX = 479;

export const useNarrowUnits = (): boolean => !useMinWidth(UOM_NARROW_MAX + 1);
