/*
 * Sets the text size for style sheets and for code at once. `applyTextSize` writes an attribute
 * and step variables on the root element, then puts the same choice in a store, from which the
 * hooks work out type scale and density. Components that use the hooks are drawn again when the
 * choice changes.
 */
import { type CSSProperties, useMemo } from 'react';
import { create } from 'zustand';
import {
  DEFAULT_TEXT_SIZE_PRESET,
  getTextSizePresetMeta,
  normalizeOverrides,
  resolveTypeScale,
  type TextSizeOverrides,
  type TextSizePresetId,
  TYPE_ROLES,
  type TypeScale,
} from '#lib/text-size.ts';

/** What style sheets get from tokens.css, for layouts that are worked out in code. */
export interface UiDensity {
  band: 'compact' | 'regular' | 'roomy' | 'spacious' | 'max';
  spaceScale: number;
  space: { xs: number; sm: number; md: number; lg: number };
  controlMinHeight: number;
  listTitleNumberOfLines: number;
  metaNumberOfLines: number;
  statColumns: number;
  showSecondaryHelpers: boolean;
  stackTitleAndPrice: boolean;
  fullWidthPrimaryActions: boolean;
}

/**
 * Spacing is rounded to whole pixels: at 0.85 the bases 4, 8, 12 and 16 become 3, 7, 10 and 14.
 * The two largest bands stack title and price and show one column of figures.
 */
function density(band: UiDensity['band'], spaceScale: number, controlMinHeight: number, titleLines: number): UiDensity {
  const space = (base: number) => Math.round(base * spaceScale);
  const stacked = band === 'spacious' || band === 'max';
  return {
    band,
    spaceScale,
    space: { xs: space(4), sm: space(8), md: space(12), lg: space(16) },
    controlMinHeight,
    listTitleNumberOfLines: titleLines,
    metaNumberOfLines: spaceScale > 1 ? 2 : 1,
    statColumns: stacked ? 1 : 2,
    showSecondaryHelpers: band !== 'max',
    stackTitleAndPrice: stacked,
    fullWidthPrimaryActions: band === 'max',
  };
}

const DENSITIES: Record<TextSizePresetId, UiDensity> = {
  compact: density('compact', 0.85, 40, 1),
  comfortable: density('regular', 1, 44, 2),
  large: density('roomy', 1.25, 48, 2),
  extraLarge: density('spacious', 1.4, 52, 2),
  huge: density('max', 1.5, 56, 3),
};

export const resolveUiDensity = (preset: unknown): UiDensity => DENSITIES[getTextSizePresetMeta(preset).id];

/**
 * Holds the default preset until `applyTextSize` is first called.
 */
const useTextSize = create(() => ({ preset: DEFAULT_TEXT_SIZE_PRESET, overrides: {} as TextSizeOverrides }));

/**
 * Every role gets a variable, with `0px` where there is no override. Left out, a step set earlier
 * would stay on the root element.
 */
function stepVariables(overrides: unknown): Array<[string, string]> {
  const steps = normalizeOverrides(overrides);
  return TYPE_ROLES.map((role) => [`--step-${role}`, `${steps[role] ?? 0}px`]);
}

/** Sets the size of all text on the page. */
export function applyTextSize(preset: TextSizePresetId, overrides: TextSizeOverrides = {}): void {
  const root = document.documentElement;
  root.dataset.textSize = getTextSizePresetMeta(preset).id;
  for (const [name, value] of stepVariables(overrides)) root.style.setProperty(name, value);
  useTextSize.setState({ preset, overrides });
}

/** Spread on an element to draw what is inside at another size than the device's. */
export const textSizeScope = (preset: TextSizePresetId, overrides?: TextSizeOverrides) => ({
  'data-text-size': preset,
  style: Object.fromEntries(stepVariables(overrides)) as CSSProperties,
});

/**
 * Reads the choice of this moment only. A component that must follow later changes needs
 * `useTypeScale`.
 */
export function getTypeScale(): TypeScale {
  const { preset, overrides } = useTextSize.getState();
  return resolveTypeScale(preset, overrides);
}

export function useTypeScale(): TypeScale {
  const { preset, overrides } = useTextSize();
  return useMemo(() => resolveTypeScale(preset, overrides), [preset, overrides]);
}

/**
 * Selects the preset alone, so a change of overrides does not draw the component again.
 */
export const useUiDensity = (): UiDensity => resolveUiDensity(useTextSize((size) => size.preset));
