/*
 * Carries the appearance settings over to the page, once at the start and again whenever their
 * source reports a change. Text size is set each time, while layout and typeface are compared with
 * the state before and left alone if they are the same.
 */
import type { FontPresetId } from '#lib/font-ids.ts';
import type { TextSizeOverrides, TextSizePresetId } from '#lib/text-size.ts';
import { setPhoneLayout } from './breakpoints.ts';
import { applyFontPreset } from './fonts.ts';
import { applyTextSize } from './text-size.ts';
import { followTheme } from './theme-store.ts';

interface Appearance {
  /** Laid out as on a phone, also in a wide window. */
  forceMobileMode: boolean;
  fontPreset: FontPresetId;
  textSizePreset: TextSizePresetId;
  textSizeOverrides: TextSizeOverrides;
}

interface AppearanceSource {
  getState(): Appearance;
  subscribe(listener: (next: Appearance, before: Appearance) => void): unknown;
}

function apply(next: Appearance, before?: Appearance): void {
  applyTextSize(next.textSizePreset, next.textSizeOverrides);
  // At the start there is no state before, and `false` stands in for it: an ordinary layout then
  // sends no needless `resize` event.
  if (next.forceMobileMode !== (before?.forceMobileMode ?? false)) setPhoneLayout(next.forceMobileMode);
  if (next.fontPreset === before?.fontPreset) return;
  applyFontPreset(next.fontPreset).catch((error) => console.warn('[Fonts] Could not load the typeface:', error));
}

/** Keeps the page in the device's theme, typeface and text size. */
export function followAppearance(settings: AppearanceSource): void {
  if (typeof document === 'undefined') return;
  followTheme();
  apply(settings.getState());
  settings.subscribe(apply);
}
