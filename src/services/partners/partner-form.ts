import { UserError } from '#lib/user-error.ts';
import { changedFields, omit, pick } from '#lib/values.ts';
import { formatMajorUnitsFromCents, parseMajorUnitsToCents } from './partner-text.ts';
import type { Partner, PartnerInput } from './partners-api.ts';

export const partnerFormFrom = (partner?: Partner) => ({
  name: partner?.name ?? '',
  kind: partner?.kind ?? 'company',
  notes: partner?.notes ?? '',
  minimumOrder: formatMajorUnitsFromCents(partner?.minimum_order_cents),
  notices: partner?.notices ?? '',
  bookId: partner?.price_book_id ?? null,
  isActive: partner?.is_active ?? true,
});

/** `loaded` is the form as an edit began with it. Throws the sentence for a minimum order that is refused. */
export function partnerFormToInput(
  form: ReturnType<typeof partnerFormFrom>,
  { loaded, canReadBooks }: { loaded?: typeof form; canReadBooks: boolean },
): PartnerInput {
  const minimum_order_cents = parseMajorUnitsToCents(form.minimumOrder);
  if (minimum_order_cents === null) throw new UserError('Minimum order must be a non-negative whole number.');
  const changed: Partial<typeof form> = loaded ? changedFields(loaded, form) : omit(form, ['isActive']);
  return {
    ...(changed.name !== undefined && { name: changed.name.trim() }),
    ...(changed.kind !== undefined && { kind: changed.kind }),
    ...(changed.notes !== undefined && { notes: changed.notes.trim() || null }),
    ...(changed.notices !== undefined && { notices: changed.notices.trim() || null }),
    // The field shows rounded cedis: sent back untouched, it would change the amount.
    ...(changed.minimumOrder !== undefined && { minimum_order_cents }),
    ...(canReadBooks && changed.bookId !== undefined && { price_book_id: changed.bookId }),
    ...(changed.isActive !== undefined && { is_active: changed.isActive }),
  };
}

/** What the form showed of the fields that `input` changes. */
export const partnerShown = (opened: ReturnType<typeof partnerFormFrom>, input: PartnerInput): Partial<PartnerInput> =>
  pick({ ...partnerFormToInput(opened, { canReadBooks: true }), is_active: opened.isActive }, Object.keys(input));
