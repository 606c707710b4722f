export const ORDER_REPORT_MAX_WINDOW_DAYS = 31;

export const ORDER_REPORT_DEFAULT_MAX_ROWS = 2000;

/** For the screen and the CSV of a report that could not read all its sales. */
export const ROW_CAP_NOTICE = `Only the newest ${ORDER_REPORT_DEFAULT_MAX_ROWS} sales were read, so these totals are too low. Choose a shorter period.`;
