/** The order matters: the last one takes the rounding remainder. */
export const GHANA_TAXES = [
  { code: 'VAT', name: 'VAT', rate_percent: 15, enabled: true },
  { code: 'NHIL', name: 'NHIL', rate_percent: 2.5, enabled: true },
  { code: 'GETFUND', name: 'GETFund', rate_percent: 2.5, enabled: true },
];
