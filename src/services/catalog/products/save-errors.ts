/*
 * Puts a clash of SKU or barcode into words, and reads a failed save back into a title, a message
 * and a kind. Errors built here carry the same codes that `classifyProductSaveError` looks for,
 * and both sides take their texts from `CONFLICTS`. A change to a code or a heading there
 * therefore has to suit both.
 */
import { UserError } from '#lib/user-error.ts';
import { asRecord, firstText, isRecord } from '#lib/values.ts';

export const SKU_ALREADY_USED_TITLE = 'SKU already used';
export const BARCODE_ALREADY_USED_TITLE = 'Barcode already used';
export const USE_NEW_SKU_ACTION_LABEL = 'Use a new SKU';
export const PRODUCT_IDENTIFIER_SCOPE_NOTE = 'These codes are shared across every shop in this business.';

export type CodeKind = 'sku' | 'barcode';

export interface ProductSaveErrorInfo {
  title: string;
  message: string;
  kind: CodeKind | null;
  /** The product that holds the code. */
  existingName: string | null;
  canAllocateSku: boolean;
}

type Holder = string | null | undefined;

const CONFLICTS = {
  sku: {
    code: 'SKU_EXISTS',
    title: SKU_ALREADY_USED_TITLE,
    heldBy: 'This SKU is already on ',
    held: 'This SKU is already used on another product.',
    advice: 'You can use a new unique SKU, or type a different one.',
  },
  barcode: {
    code: 'BARCODE_EXISTS',
    title: BARCODE_ALREADY_USED_TITLE,
    heldBy: 'This barcode is already on ',
    held: 'This barcode is already used on another product.',
    advice: 'Change the barcode, or leave it blank and we will create a unique one.',
  },
};

/**
 * With the holder "Rice" a SKU clash reads "This SKU is already on Rice."; without a name the
 * general sentence is used.
 */
function headline(kind: CodeKind, holder: Holder): string {
  const name = firstText(holder);
  return name ? `${CONFLICTS[kind].heldBy}${name}.` : CONFLICTS[kind].held;
}

const describe = (kind: CodeKind, holder: Holder) =>
  [headline(kind, holder), PRODUCT_IDENTIFIER_SCOPE_NOTE, CONFLICTS[kind].advice].join('\n\n');

/** Shaped like the cloud's refusal, so that both are classified alike. */
function conflictError(kind: CodeKind, holder: Holder) {
  const payload = { code: CONFLICTS[kind].code, existing_name: firstText(holder) };
  // The fields lie on the error and again under `payload`, the two places where the classifier
  // looks. The headline also matches `conflictWording`, so the kind can still be told from the
  // message if the code gets lost.
  return Object.assign(new UserError(headline(kind, holder)), payload, { payload });
}

export const skuExistsError = (holder?: Holder) => conflictError('sku', holder);
export const barcodeExistsError = (holder?: Holder) => conflictError('barcode', holder);
export const describeSkuAlreadyUsed = (holder?: Holder): string => describe('sku', holder);
export const describeBarcodeAlreadyUsed = (holder?: Holder): string => describe('barcode', holder);

function conflictWording(kind: CodeKind): RegExp {
  const indexes = `idx_products_(merchant|business)_${kind}_unique`;
  // `String.raw` keeps `\b` a word boundary; in a plain template it would become a backspace
  // character.
  const database = String.raw`unique constraint.*${kind}|duplicate key.*\b${kind}\b`;
  // The flag `i` ignores case, and `s` lets `.*` run across line breaks in a longer database
  // message.
  return new RegExp(`${indexes}|${kind}_exists|${kind} is already|${database}`, 'is');
}

export function classifyProductSaveError(error: unknown, fallback: string): ProductSaveErrorInfo {
  const fields = isRecord(error) ? error : {};
  const payload = asRecord(fields.payload);
  // Upper case makes `sku_exists` equal to `SKU_EXISTS`.
  const code = firstText(payload.code, fields.code)?.toUpperCase();
  const text = typeof fields.message === 'string' ? fields.message : String(error ?? '');
  const kinds = ['sku', 'barcode'] as const;
  // Both codes are tried before any wording, so `BARCODE_EXISTS` wins even if the message speaks
  // of a SKU. Where only the text decides and fits both, `sku` comes first.
  const kind =
    kinds.find((each) => code === CONFLICTS[each].code) ?? kinds.find((each) => conflictWording(each).test(text));
  if (!kind) {
    // A message of nothing but spaces trims to an empty string and gives way to `fallback`.
    return { title: 'Error', message: text.trim() || fallback, kind: null, existingName: null, canAllocateSku: false };
  }
  const existingName = firstText(
    payload.existing_name ?? payload.existingName,
    fields.existing_name,
    fields.existingName,
  );
  const { title } = CONFLICTS[kind];
  return { title, message: describe(kind, existingName), kind, existingName, canAllocateSku: kind === 'sku' };
}
