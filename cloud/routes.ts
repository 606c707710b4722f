/*
 * Gathers the route tables of the separate areas into the one record of calls that the cloud
 * answers, keyed by method and path. TABLES sets the order, and `together` flattens it, checks
 * that no call stands twice and builds the record. This happens once, while the module loads, so a
 * clash stops whatever imports it before any call is answered. The order of the tables, and of the
 * entries within them, carries through to ROUTES and matters there.
 */
import { profileRoutes } from './auth/profile-routes.ts';
import { signInRoutes } from './auth/sign-in-routes.ts';
import { businessCatalogRoutes } from './catalog/business-catalog-routes.ts';
import { catalogRoutes } from './catalog/catalog-routes.ts';
import { classificationRoutes } from './catalog/classification.ts';
import { libraryRoutes } from './catalog/library-routes.ts';
import { listingRoutes } from './catalog/listing-routes.ts';
import { marketplaceSwitchRoutes } from './catalog/marketplace-switch.ts';
import { masterRoutes } from './catalog/master-routes.ts';
import { priceCorrectionRoutes } from './catalog/price-corrections.ts';
import { productResetRoutes } from './catalog/product-resets.ts';
import { sampleProductRoutes } from './catalog/sample-products.ts';
import { taxonomyRoutes } from './catalog/taxonomy.ts';
import type { DescribedRoute } from './core/call.ts';
import { customerRoutes } from './customers/customer-routes.ts';
import { institutionRoutes } from './customers/institution-routes.ts';
import { deviceRoutes } from './devices/device-routes.ts';
import { planRoutes } from './field/plan-routes.ts';
import { tileRoutes } from './field/tiles.ts';
import { vanRoutes } from './field/van-routes.ts';
import { visitRoutes } from './field/visit-routes.ts';
import { fiscalRoutes } from './fiscal/fiscal-routes.ts';
import { promotionRoutes } from './marketplace/promotion-routes.ts';
import { fileRoutes } from './media/files.ts';
import { mediaRoutes } from './media/media-routes.ts';
import { invitationRoutes } from './members/invitation-routes.ts';
import { staffRoutes } from './members/staff-routes.ts';
import { merchantRoutes } from './merchants/merchant-routes.ts';
import { rolePackRoutes } from './merchants/role-packs.ts';
import { supplierRoutes } from './merchants/suppliers.ts';
import { verificationRoutes } from './merchants/verification-routes.ts';
import { messageRoutes } from './messages/message-routes.ts';
import { couponRoutes } from './partners/coupon-routes.ts';
import { partnerInviteRoutes } from './partners/invite-routes.ts';
import { partnerRoutes } from './partners/partner-routes.ts';
import { priceBookRoutes } from './partners/price-book-routes.ts';
import { partnerSalesRoutes } from './partners/sales-routes.ts';
import { escrowHistoryRoutes } from './payments/escrow-history-routes.ts';
import { escrowRoutes } from './payments/escrow-routes.ts';
import { gatewayRoutes } from './payments/gateway-routes.ts';
import { issueRoutes } from './payments/issue-routes.ts';
import { paymentRoutes } from './payments/payment-routes.ts';
import { walletRoutes } from './payments/wallet-routes.ts';
import { releaseRoutes } from './releases/release-routes.ts';
import { reportCatalogRoutes } from './reports/catalog.ts';
import { reportLibraryRoutes } from './reports/library-routes.ts';
import { outletReportRoutes } from './reports/outlet-reports.ts';
import { salesExportRoutes } from './reports/sales-export.ts';
import { batchRoutes } from './sales/batch-routes.ts';
import { bookingRoutes } from './sales/booking-routes.ts';
import { orderRoutes } from './sales/order-routes.ts';
import { consignmentRoutes } from './stock/consignments.ts';
import { stockRoutes } from './stock/stock-routes.ts';
import { transferRoutes } from './stock/transfers.ts';
import { outletAssetRoutes } from './stores/asset-routes.ts';
import { closureRoutes } from './stores/closure-routes.ts';
import { countryRoutes } from './stores/countries.ts';
import { geocoderRoutes } from './stores/geocoder.ts';
import { newOutletRoutes } from './stores/new-outlet-routes.ts';
import { sellingRoutes } from './stores/selling-routes.ts';
import { storeRoutes } from './stores/store-routes.ts';
import { supportRoutes } from './support/support-routes.ts';
import { syncRoutes } from './sync/sync-routes.ts';

/**
 * A table has to be listed here for its calls to be part of ROUTES; importing it is not enough.
 * Its place counts where a fixed path and one with a parameter both fit: of `/x/new` and `/x/:id`,
 * the one listed earlier takes a call to `/x/new`. The check in `together` does not notice such a
 * pair, since the two are different paths to it.
 */
const TABLES: Record<string, DescribedRoute>[] = [
  signInRoutes,
  profileRoutes,
  countryRoutes,
  geocoderRoutes,
  newOutletRoutes,
  storeRoutes,
  sellingRoutes,
  outletAssetRoutes,
  closureRoutes,
  libraryRoutes,
  merchantRoutes,
  verificationRoutes,
  rolePackRoutes,
  supplierRoutes,
  staffRoutes,
  invitationRoutes,
  deviceRoutes,
  syncRoutes,
  supportRoutes,
  messageRoutes,
  catalogRoutes,
  businessCatalogRoutes,
  listingRoutes,
  masterRoutes,
  marketplaceSwitchRoutes,
  productResetRoutes,
  priceCorrectionRoutes,
  taxonomyRoutes,
  classificationRoutes,
  sampleProductRoutes,
  fileRoutes,
  mediaRoutes,
  customerRoutes,
  institutionRoutes,
  partnerSalesRoutes,
  couponRoutes,
  partnerRoutes,
  partnerInviteRoutes,
  priceBookRoutes,
  paymentRoutes,
  gatewayRoutes,
  walletRoutes,
  escrowRoutes,
  escrowHistoryRoutes,
  promotionRoutes,
  fiscalRoutes,
  orderRoutes,
  bookingRoutes,
  issueRoutes,
  batchRoutes,
  stockRoutes,
  consignmentRoutes,
  transferRoutes,
  visitRoutes,
  vanRoutes,
  planRoutes,
  tileRoutes,
  reportCatalogRoutes,
  reportLibraryRoutes,
  outletReportRoutes,
  salesExportRoutes,
  releaseRoutes,
];

/** Where one call stands twice, whatever its parameters are called, only one of the two would ever answer. */
function together(tables: Record<string, DescribedRoute>[]): Record<string, DescribedRoute> {
  // Kept as a list of pairs until the check is done. Merging the tables into one object first
  // would let a later entry silently replace an earlier one of the same name, and the clash would
  // never be seen.
  const routes = tables.flatMap((table) => Object.entries(table));
  const seen = new Set<string>();
  for (const [name] of routes) {
    // Drops the parameter names but keeps the method, so `GET /x/:id` and `GET /x/:key` both
    // become `GET /x/:` and clash, while `POST /x/:id` does not. A pattern in braces stays, so
    // `:id{a+}` and `:id` count as different.
    const call = name.replace(/:\w+/g, ':');
    // Names the later of the two as it was written; the earlier one may use other parameter names,
    // so search by the shape of the path.
    if (seen.has(call)) throw new Error(`Two routes answer ${name}.`);
    seen.add(call);
  }
  // Names are unique by now, so no entry is lost, and the record keeps the order in which the
  // pairs were listed.
  return Object.fromEntries(routes);
}

/** Every call that the cloud answers. Where two paths fit, the first one listed holds. */
export const ROUTES = together(TABLES);
