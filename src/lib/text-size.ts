/*
 * Turns a preset and pixel steps for single roles into the four font sizes. Both inputs may be
 * anything: an unknown preset counts as the standard one, and a step that is no finite number is
 * dropped, so a full scale comes out regardless.
 */
import { clamp, isRecord } from './values.ts';

export const TYPE_ROLES = ['sm', 'md', 'lg', 'xl'] as const;
export type TypeRole = (typeof TYPE_ROLES)[number];
export type TypeScale = Record<TypeRole, number>;

export const FONT_SIZE: TypeScale = { sm: 14, md: 16, lg: 20, xl: 28 };

export const TEXT_SIZE_PRESETS = [
  { id: 'compact', label: 'Compact', hint: 'Fit more on the screen', multiplier: 0.9 },
  { id: 'comfortable', label: 'Comfortable', hint: 'Standard size', multiplier: 1 },
  { id: 'large', label: 'Large', hint: 'Easier to read', multiplier: 1.25 },
  { id: 'extraLarge', label: 'Extra Large', hint: 'Big text', multiplier: 1.5 },
  { id: 'huge', label: 'Huge', hint: 'Biggest text', multiplier: 1.75 },
] as const;
export type TextSizePresetId = (typeof TEXT_SIZE_PRESETS)[number]['id'];

export const DEFAULT_TEXT_SIZE_PRESET: TextSizePresetId = 'comfortable';

/** Pixels added to single roles on top of the preset. */
export type TextSizeOverrides = Partial<TypeScale>;
export const TEXT_SIZE_OVERRIDE_MIN = -2;
export const TEXT_SIZE_OVERRIDE_MAX = 2;

export const isTextSizePresetId = (value: unknown): value is TextSizePresetId =>
  TEXT_SIZE_PRESETS.some((preset) => preset.id === value);

/**
 * The fallback goes by position: the second preset must stay the one that DEFAULT_TEXT_SIZE_PRESET
 * names.
 */
export const getTextSizePresetMeta = (id: unknown) =>
  TEXT_SIZE_PRESETS.find((preset) => preset.id === id) ?? TEXT_SIZE_PRESETS[1];

export function normalizeOverrides(value: unknown): TextSizeOverrides {
  const overrides: TextSizeOverrides = {};
  for (const role of TYPE_ROLES) {
    const step = isRecord(value) ? value[role] : undefined;
    if (typeof step !== 'number' || !Number.isFinite(step) || step === 0) continue;
    // A step of 1.4 counts as 1, and one of 7 as 2.
    overrides[role] = clamp(Math.round(step), TEXT_SIZE_OVERRIDE_MIN, TEXT_SIZE_OVERRIDE_MAX);
  }
  return overrides;
}

export function resolveTypeScale(preset: unknown, overrides?: unknown): TypeScale {
  const { multiplier } = getTextSizePresetMeta(preset);
  const steps = normalizeOverrides(overrides);
  // The step is added after multiplying, so it is worth the same pixels at every preset: `md` at
  // `large` with step 1 is 16 * 1.25 + 1 = 21. Tenths are kept: `sm` at `compact` is 12.6.
  const size = (role: TypeRole) => Math.round((FONT_SIZE[role] * multiplier + (steps[role] ?? 0)) * 10) / 10;
  return { sm: size('sm'), md: size('md'), lg: size('lg'), xl: size('xl') };
}
