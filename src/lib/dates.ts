/*
 * Supplies English month names and the device's own calendar day as text.
 */
import { nowMs } from './time.ts';

export type DateInput = string | number | Date;

export const MONTH_NAMES = [
  'January',
  'February',
  'March',
  'April',
  'May',
  'June',
  'July',
  'August',
  'September',
  'October',
  'November',
  'December',
];

/**
 * Three letters each, so September is "Sep". The order matters: callers index with the month
 * number minus one.
 */
export const MONTHS = MONTH_NAMES.map((name) => name.slice(0, 3));

const twoDigits = (value: number): string => String(value).padStart(2, '0');

/** 2024-03-05: the day on this device's calendar, today without a date. */
export const localDateString = (date = new Date(nowMs())): string =>
  `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
