/*
 * Carries a price book between its record and the text fields of a form, checks what was entered,
 * and words the validity period for display. The form holds a missing date as empty text, the
 * input for saving holds it as null. Validation first converts the form to that input, so it
 * judges the trimmed values.
 */
import { formatBusinessMinute, isCalendarDay } from '#lib/calendar/index.ts';
import type { PriceBook, PriceBookInput } from './price-books-api.ts';

interface PriceBookForm {
  name: string;
  validFrom: string;
  validTo: string;
  isActive: boolean;
}

type PriceBookFormErrors = Partial<Record<'name' | 'validFrom' | 'validTo', string>>;

export const emptyPriceBookForm = (): PriceBookForm => ({ name: '', validFrom: '', validTo: '', isActive: true });

export const priceBookFormFrom = (book: PriceBook): PriceBookForm => ({
  name: book.name,
  validFrom: book.valid_from ?? '',
  validTo: book.valid_to ?? '',
  isActive: book.is_active,
});

export const priceBookFormToInput = (form: PriceBookForm): PriceBookInput => ({
  name: form.name.trim(),
  valid_from: form.validFrom.trim() || null,
  valid_to: form.validTo.trim() || null,
  is_active: form.isActive,
});

export function validatePriceBookForm(form: PriceBookForm): PriceBookFormErrors {
  const { name, valid_from: from, valid_to: to } = priceBookFormToInput(form);
  const errors: PriceBookFormErrors = {};
  if (!name) errors.name = 'Name is required.';
  if (from && !isCalendarDay(from)) errors.validFrom = 'Use YYYY-MM-DD.';
  // The order is compared only when both days are valid. YYYY-MM-DD text sorts in calendar order,
  // so a plain comparison will do, and equal days pass.
  if (to && !isCalendarDay(to)) errors.validTo = 'Use YYYY-MM-DD.';
  else if (from && to && !errors.validFrom && from > to) {
    errors.validTo = 'End date must be on or after the start date.';
  }
  return errors;
}

export function formatPriceBookValidity(book: Pick<PriceBook, 'valid_from' | 'valid_to'>): string {
  // A null day skips the formatter and stays null for the choices below.
  const [from, to] = [book.valid_from, book.valid_to].map((day) => day && formatBusinessMinute(day));
  if (from) return to ? `${from} → ${to}` : `From ${from}`;
  return to ? `Until ${to}` : 'Open-ended';
}
