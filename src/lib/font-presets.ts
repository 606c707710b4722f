/**
 * Describes the font presets that can be chosen and finds the description for a stored or unknown
 * id.
 */
const sampleText = 'Sale ¢125.00 · Inventory';

/**
 * The ids are the same five as in `font-ids.ts`, but no type ties the two lists together, so a new
 * preset has to be added to both.
 */
export const FONT_PRESETS = [
  {
    id: 'jakarta',
    label: 'Plus Jakarta Sans',
    shortLabel: 'Jakarta',
    recommendedFor: 'Default',
    description: 'Slim, modern UI face with a compact profile — default for Units & Pricing and the app.',
    sampleText,
  },
  {
    id: 'system',
    label: 'System (Fast)',
    shortLabel: 'System',
    recommendedFor: 'Older computers',
    description: 'Uses your device’s built-in UI font. Fastest startup and lightest on memory.',
    sampleText,
  },
  {
    id: 'inter',
    label: 'Inter',
    shortLabel: 'Inter',
    recommendedFor: 'Modern devices',
    description: 'Clean modern UI font with a compact, slim profile.',
    sampleText,
  },
  {
    id: 'phone',
    label: 'Source Sans',
    shortLabel: 'Source Sans',
    recommendedFor: 'Small phones',
    description: 'Open, high x-height face that stays clear on dense phone layouts.',
    sampleText,
  },
  {
    id: 'plex',
    label: 'IBM Plex Sans',
    shortLabel: 'IBM Plex',
    recommendedFor: 'Busy counters',
    description: 'Enterprise UI face with distinctive figures — common on retail ops and till screens.',
    sampleText,
  },
] as const;

/**
 * An id that matches nothing gets the first entry, so 'jakarta' must stay at the top for this to
 * agree with DEFAULT_FONT_PRESET.
 */
export const getFontPresetMeta = (id: unknown) => FONT_PRESETS.find((preset) => preset.id === id) ?? FONT_PRESETS[0];
