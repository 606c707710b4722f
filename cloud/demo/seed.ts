import { MINUTE_MS } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import { planTrade } from './plan-trade.ts';
import { seedCatalog, seedUnits } from './seed-catalog.ts';
import { seedCustomers, seedPartners } from './seed-customers.ts';
import { seedFieldWork } from './seed-field.ts';
import { seedCampaigns, seedPayouts, seedWeeklyPayouts } from './seed-marketplace.ts';
import { seedMessages } from './seed-messages.ts';
import { seedOutlets } from './seed-outlets.ts';
import { planSales } from './seed-sales.ts';
import { planLoss, planShipments, seedOpeningStock } from './seed-stock.ts';
import { createTimeline } from './timeline.ts';
import { NO_TRADE } from './trade.ts';

/**
 * The demo business comes with the few sales that tests count on, with two months of trade around them, or as on its
 * first day: outlets and staff, but no goods, customers or sales yet.
 */
export type Seed = 'demo' | 'trading' | 'opened' | 'empty';

const OPENED_DAYS_AGO = 25;

/** Fills a cloud that has never been filled. An empty one knows the usual units and nothing else. */
export function seedCloud(cloud: Cloud, seed: Seed): void {
  if (cloud.db.get('cloud_state', 'seed')) return;
  save(cloud, 'cloud_state', { id: 'seed', value: seed });
  save(cloud, 'cloud_state', { id: 'media_url', value: cloud.mediaUrl });
  const time = createTimeline(cloud);
  const trade = seed === 'trading' ? planTrade(time) : NO_TRADE;

  time.at(time.daysAgo(Math.max(OPENED_DAYS_AGO, trade.days + 1)), () => {
    seedUnits(cloud);
    if (seed === 'empty') return;
    seedOutlets(cloud, time);
    if (seed === 'opened') return;
    seedCatalog(cloud, time);
    seedOpeningStock(cloud, trade);
    seedCustomers(cloud, trade);
    seedPartners(cloud);
    seedFieldWork(cloud, time, trade);
    planShipments(cloud, time, trade);
    planLoss(cloud, time);
    planSales(cloud, time, trade);
    time.carryOut(trade === NO_TRADE ? 'as planned' : 'by time');
    seedPayouts(cloud, time);
    seedWeeklyPayouts(cloud, time, trade);
    if (trade !== NO_TRADE) seedMessages(cloud, time);
    seedCampaigns(cloud, time);
  });
  // Logged a little in the past, so that a pull from now on does not repeat the whole business.
  time.at(time.startMs - 10 * MINUTE_MS, () => cloud.logChanges());
}
