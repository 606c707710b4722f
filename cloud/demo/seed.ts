import { MINUTE_MS } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import { seedCatalog, seedUnits } from './seed-catalog.ts';
import { seedCustomers, seedPartners } from './seed-customers.ts';
import { seedFieldWork } from './seed-field.ts';
import { seedCampaigns, seedPayouts } from './seed-marketplace.ts';
import { seedOutlets } from './seed-outlets.ts';
import { seedSales } from './seed-sales.ts';
import { seedLoss, seedOpeningStock, seedShipments } from './seed-stock.ts';
import { createTimeline } from './timeline.ts';

export type Seed = 'demo' | 'empty';

const OPENED_DAYS_AGO = 25;

/** Fills a cloud that has never been filled. An empty one knows the usual units and nothing else. */
export function seedCloud(cloud: Cloud, seed: Seed): void {
  if (cloud.db.get('cloud_state', 'seed')) return;
  save(cloud, 'cloud_state', { id: 'seed', value: seed });
  save(cloud, 'cloud_state', { id: 'media_url', value: cloud.mediaUrl });
  const time = createTimeline(cloud);

  time.at(time.daysAgo(OPENED_DAYS_AGO), () => {
    seedUnits(cloud);
    if (seed === 'empty') return;
    seedOutlets(cloud, time);
    seedCatalog(cloud, time);
    seedOpeningStock(cloud);
    seedCustomers(cloud);
    seedPartners(cloud);
    seedFieldWork(cloud, time);
    seedShipments(cloud, time);
    seedLoss(cloud, time);
    seedSales(cloud, time);
    seedPayouts(cloud, time);
    seedCampaigns(cloud, time);
  });
  // Logged a little in the past, so that a pull from now on does not repeat the whole business.
  time.at(time.startMs - 10 * MINUTE_MS, () => cloud.logChanges());
}
