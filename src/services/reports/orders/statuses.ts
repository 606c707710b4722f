/*
 * Takes the keys and labels of the order report's status filter from `FULFILLMENT_VISUALS`, so a
 * stage added there turns up here too.
 */
import type { ListedStage } from '#lib/trade/orders/fulfillment-stage.ts';
import { FULFILLMENT_VISUALS } from '#services/sales/fulfillment/stages/status-words.ts';

export type OrderReportStatusKey = ListedStage;

/**
 * Own keys only: an inherited name such as 'toString' is no status.
 */
export const isOrderReportStatusKey = (key: string): key is OrderReportStatusKey =>
  Object.hasOwn(FULFILLMENT_VISUALS, key);

export const orderReportStatusLabel = (key: OrderReportStatusKey): string => FULFILLMENT_VISUALS[key].label;

export const ORDER_REPORT_STATUS_OPTIONS = Object.keys(FULFILLMENT_VISUALS)
  .filter(isOrderReportStatusKey)
  .map((key) => ({ key, label: orderReportStatusLabel(key) }));
