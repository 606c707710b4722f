/*
 * Turns a product's name into starting values for a category's spec fields. The schema says which
 * fields exist, the name hints say what can be known, and `guess` pairs the two for each field
 * that is still empty.
 */
import { keyInWords } from '#lib/key-in-words.ts';
import type { JsonRecord } from '#lib/values.ts';
import { type ProductNameHints, parseProductNameHints } from './name-hints.ts';
import { fetchSubcategorySchema, type SpecField } from './platform-catalog.ts';

/**
 * The order of the checks matters: `pack_size` matches size and packaging alike and takes the size
 * if the name has one.
 */
function guess(field: SpecField, { sizeText, packagingHint, tokens }: ProductNameHints): string | undefined {
  const [key, label] = [field.key.toLowerCase(), field.label.toLowerCase()];
  const isChoice = field.field_type === 'list' || field.field_type === 'select';
  const optionWith = (word: string) =>
    field.enum_options.find((each) => each.toLowerCase().includes(word.toLowerCase()));

  if (sizeText && (/size|weight|volume/.test(key) || label.includes('size'))) return sizeText;
  if (packagingHint && (key.includes('pack') || label.includes('packaging'))) {
    // A choice without a fitting option still gets the bare hint, whereas a brand without one is
    // left empty.
    return ((isChoice || field.field_type === 'multiselect') && optionWith(packagingHint)) || packagingHint;
  }
  // The first word of three or more characters stands for the brand: "Volta 1.5 L bottle pack"
  // gives "volta".
  const brand = tokens.find((token) => token.length > 2);
  if (!brand || !(key === 'brand' || label.includes('brand'))) return undefined;
  return isChoice ? optionWith(brand) : keyInWords(brand);
}

/** Fills a category's empty fields with what the name gives away: size, packaging, brand. */
export async function buildSpecPrefillFromName(subcategoryId: string, name: string, existing: JsonRecord = {}) {
  const { schema_version, fields } = await fetchSubcategorySchema(subcategoryId);
  const hints = parseProductNameHints(name);
  const specValues = { ...existing };
  for (const field of fields) {
    // Only undefined, null and empty text count as empty, so an entered 0 or false is kept.
    const value = (specValues[field.key] ?? '') === '' && guess(field, hints);
    if (value) specValues[field.key] = value;
  }
  // A schema without a version, or with 0, counts as version 1.
  return { specValues, schemaVersion: schema_version || 1, fields };
}
