import { applyServerCustomerOwnership, claimCustomer } from './books/claims.ts';
import { updateChequeStatus } from './cheques/status.ts';
import { businessCreditVerdict } from './collecting/credit-limit.ts';
import { getCustomerBalanceSnapshots, getCustomerById, getCustomersByStore, quickSearch } from './customer-list.ts';
import { createCustomer, deleteCustomer, updateCustomer } from './customer-records.ts';
import {
  assertPhoneUniqueOnline,
  checkDuplicateCustomer,
  checkDuplicatePhone,
  storeCountryCode,
} from './duplicates.ts';
import { exportCustomersCsv } from './export.ts';
import { getCreditHistory, getTotalOutstandingCredit, recordCreditTransaction } from './ledger/ledger.ts';
import { adjustForPartialReturn, recordPurchase, voidCustomerTransaction } from './ledger/purchases.ts';
import { findOutletPhoneLabels, findPersonProfileForOutlet, searchOutletPersonOwners } from './lookups.ts';
import { getOrCreateDefaultCustomer } from './walk-in.ts';

/**
 * The outlet's customer book and their accounts, for screens. Services import the function from its own file, and so
 * does the import wizard, whose parser no other screen should load.
 */
export const customerService = {
  createCustomer,
  updateCustomer,
  deleteCustomer,
  claimCustomer,
  applyServerCustomerOwnership,
  getOrCreateDefaultCustomer,
  getCustomerById,
  getCustomersByStore,
  quickSearch,
  getCustomerBalanceSnapshots,
  checkDuplicatePhone,
  checkDuplicateCustomer,
  assertPhoneUniqueOnline,
  storeCountryCode,
  findOutletPhoneLabels,
  findPersonProfileForOutlet,
  searchOutletPersonOwners,
  exportCustomersCsv,
  businessCreditVerdict,
  recordCreditTransaction,
  updateChequeStatus,
  getCreditHistory,
  getTotalOutstandingCredit,
  recordPurchase,
  voidCustomerTransaction,
  adjustForPartialReturn,
};
