/*
 * Turns the data of a sale into a print job, then derives a text and a page from that job. Before
 * a template runs, the address is tidied, the date and time are put in the store's time zone, the
 * tax stamp is resolved and a writer for the store's currency is made. Templates therefore deal
 * with layout and leave those choices alone.
 */
import type { Row } from '#db/schema/index.ts';
import { resolveStoreTimezone } from '#lib/time-zone.ts';
import type { PaperSize } from '#platform/bridge/paper.ts';
import { type EvatReceiptView, resolveEvatReceiptView } from '#services/sales/fiscal/evat-view.ts';
import { BASIC_COMMANDS, getProfileById } from '../escpos/profiles.ts';
import { escposToPlainText } from '../escpos/read.ts';
import { Slip } from '../escpos/slip.ts';
import { escposToHtml } from '../html/roll-page.ts';
import { formatReceiptAddress, joinReceiptAddress } from './address.ts';
import { TEMPLATES } from './templates.ts';
import type { ReceiptData, ReceiptOptions, ReceiptStore } from './types.ts';
import { formatDate, formatTime, moneyWriter } from './wording.ts';

interface FormattedReceipt {
  escpos: string;
  plainText: string;
  html: string;
}

/**
 * The stamp passed in the options wins over the one in the data. The preview seed is the stamp's
 * sale id, then its own id, then the id of the transaction.
 */
function resolveEvat(data: ReceiptData, options: ReceiptOptions): EvatReceiptView {
  const fiscal = options.fiscal ?? data.fiscal;
  return resolveEvatReceiptView(fiscal, options.evatEnabled === true, {
    outletMode: options.fiscalMode,
    previewSeed: fiscal?.sale_id ?? fiscal?.id ?? data.transaction.id,
    sale: data,
  });
}

/** One receipt three ways: for a thermal printer, as text and as a page. */
export function formatReceipt(
  data: ReceiptData,
  paperSize: PaperSize = '80mm',
  options: ReceiptOptions = {},
): FormattedReceipt {
  const timeZone = resolveStoreTimezone(options.timezone);
  // Asking for an own key keeps out names such as "constructor", which every object inherits. An
  // unknown template becomes the standard one.
  const template = options.template && Object.hasOwn(TEMPLATES, options.template) ? options.template : 'standard';
  const isMadeToMeasure = template === 'standard' || template === 'creditNote';
  // The chosen printer profile counts for two templates; the others get the basic commands
  // whatever the profile is.
  const commands = isMadeToMeasure ? getProfileById(options.profileId).commands : BASIC_COMMANDS;
  const escpos = TEMPLATES[template](new Slip(commands, paperSize, options.scaleFactor), {
    ...data,
    store: { ...data.store, location: formatReceiptAddress(data.store.location) },
    date: formatDate(data.transaction.transaction_date, timeZone),
    time: formatTime(data.transaction.transaction_date, timeZone),
    fiscal: options.fiscal ?? data.fiscal,
    evat: resolveEvat(data, options),
    customFooter: options.customFooter,
    money: moneyWriter(data.store.currency_code),
  });
  // Text and page are read back from the finished job, so a change in a template reaches all three
  // forms.
  return { escpos, plainText: escposToPlainText(escpos), html: escposToHtml(escpos, paperSize, 'EVAT QR') };
}

export const generateStoreInfo = (store: Partial<Row<'stores'>> & { name: string }): ReceiptStore => ({
  name: store.name,
  location: joinReceiptAddress([store.address_line1, store.address_line2, store.city, store.state_province]),
  phone: store.phone,
  email: store.email,
  currency_code: store.currency_code,
});
