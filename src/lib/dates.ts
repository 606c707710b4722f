import { nowMs, parseTimeMs } from './time.ts';

export type DateInput = string | number | Date;

export const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

const twoDigits = (value: number): string => String(value).padStart(2, '0');

const dayText = (date: Date): string => `${twoDigits(date.getDate())}-${MONTHS[date.getMonth()]}-${date.getFullYear()}`;

const timeText = (date: Date): string =>
  [date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits).join(':');

function formatOrKeep(value: DateInput, format: (date: Date) => string): string {
  const date = new Date(parseTimeMs(value) ?? value);
  return Number.isNaN(date.getTime()) ? String(value) : format(date);
}

/** 05-Mar-2024, in local time. What is no date comes back as it is. */
export const formatDateOnly = (value: DateInput): string => formatOrKeep(value, dayText);

/** 05-Mar-2024 14:07:09, in local time. What is no date comes back as it is. */
export const formatDisplayDate = (value: DateInput): string =>
  formatOrKeep(value, (date) => `${dayText(date)} ${timeText(date)}`);

/** 05 Mar 2024, 14:07, in local time. What is no date comes back as it is. */
export const formatDayAndTime = (value: DateInput): string =>
  formatOrKeep(value, (date) => `${dayText(date).replaceAll('-', ' ')}, ${timeText(date).slice(0, 5)}`);

/** 2024-03-05: the day on this device's calendar, today without a date. */
export const localDateString = (date = new Date(nowMs())): string =>
  `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
