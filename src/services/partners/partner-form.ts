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
  if (minimum_order_cents === null) throw new Error('Minimum order must be a non-negative whole number.');
  return {
    name: form.name.trim(),
    kind: form.kind,
    notes: form.notes.trim() || null,
    notices: form.notices.trim() || null,
    // The field shows rounded cedis: sent back untouched, it would change the amount.
    ...(form.minimumOrder !== loaded?.minimumOrder && { minimum_order_cents }),
    // The price book's own page may have given them another meanwhile.
    ...(canReadBooks && form.bookId !== loaded?.bookId && { price_book_id: form.bookId }),
    ...(loaded && { is_active: form.isActive }),
  };
}
