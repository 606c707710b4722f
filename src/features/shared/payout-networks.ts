/**
 * Pairs the id of each payout network with its label.
 */
export const PAYOUT_NETWORKS = [
  { id: 'mtn-gh', label: 'MTN' },
  { id: 'vodafone-gh', label: 'Vodafone' },
  { id: 'tigo-gh', label: 'AirtelTigo' },
];
