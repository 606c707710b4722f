import { numberText } from '#lib/quantity.ts';

export const ORDER_REPORT_MAX_WINDOW_DAYS = 31;

/** Of lists and their files. No total stops there. */
export const ORDER_REPORT_DEFAULT_MAX_ROWS = 2000;

export const ROW_CAP_NOTICE = `Only the newest ${numberText(ORDER_REPORT_DEFAULT_MAX_ROWS)} are listed.`;
