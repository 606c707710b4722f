// Apart from their descriptions in `font-presets.ts`, which only the settings show: every start needs these.
const FONT_PRESET_IDS = ['jakarta', 'system', 'inter', 'phone', 'plex'] as const;
export type FontPresetId = (typeof FONT_PRESET_IDS)[number];

export const DEFAULT_FONT_PRESET: FontPresetId = 'jakarta';

export const isFontPresetId = (value: unknown): value is FontPresetId => FONT_PRESET_IDS.some((id) => id === value);
