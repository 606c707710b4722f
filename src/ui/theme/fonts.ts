import { DEFAULT_FONT_PRESET, type FontPresetId, isFontPresetId } from '#lib/font-ids.ts';

const SYSTEM_FONTS = "system-ui, -apple-system, 'Segoe UI', Roboto, 'Helvetica Neue', Arial, sans-serif";

/** The default face comes with base.css; the others are fetched when they are first asked for. */
const FACES: Record<FontPresetId, { family?: string; declare?: () => Promise<unknown> }> = {
  jakarta: { family: 'Plus Jakarta Sans Variable' },
  system: {},
  inter: { family: 'Inter Variable', declare: () => import('@fontsource-variable/inter/wght.css') },
  phone: { family: 'Source Sans 3 Variable', declare: () => import('@fontsource-variable/source-sans-3/wght.css') },
  plex: { family: 'IBM Plex Sans Variable', declare: () => import('@fontsource-variable/ibm-plex-sans/wght.css') },
};

const faceOf = (id: FontPresetId) => FACES[isFontPresetId(id) ? id : DEFAULT_FONT_PRESET];

export function getFontPresetSampleFamily(id: FontPresetId): string {
  const { family } = faceOf(id);
  return family ? `'${family}', ${SYSTEM_FONTS}` : SYSTEM_FONTS;
}

async function loadFontFace(id: FontPresetId): Promise<void> {
  const { family, declare } = faceOf(id);
  await declare?.();
  // They keep the cedi sign in a second file. Of the default face each text fetches the file that holds its letters.
  if (declare) await document.fonts.load(`1em '${family}'`, 'a₵');
}

/** For samples of all of them side by side. */
export async function ensureFontPreviewsLoaded(): Promise<void> {
  await Promise.all(Object.keys(FACES).map((id) => loadFontFace(id as FontPresetId)));
}

/** Resolves when the face can be drawn; until then, and if it fails, text stands in the system's own. */
export function applyFontPreset(id: FontPresetId): Promise<void> {
  document.documentElement.style.setProperty('--font-family', getFontPresetSampleFamily(id));
  return loadFontFace(id);
}
