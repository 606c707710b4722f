/*
 * Offers the country list as a cloud query; offline uses the same call, which finds its own
 * fallback.
 */
import { cloudQuery } from '#services/cloud/query.ts';
import { settingsService } from './settings-service.ts';

export const countriesQuery = cloudQuery({
  name: 'settings/countries',
  fetch: (_: Record<string, never>) => settingsService.listCountries(),
  offline: () => settingsService.listCountries(),
  failure: 'Failed to fetch countries',
});
