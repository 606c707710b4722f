// What is published. With no `release` in the settings, every client is told that it is the newest.
import { asRecord } from '#lib/values.ts';
import { open, type Routes } from '../core/call.ts';

export const releaseRoutes: Routes = {
  'GET /version': open(({ cloud, query }) => ({
    version: query.clientVersion ?? '0.0.0',
    minSupportedVersion: '0.0.0',
    forceUpdate: false,
    ...asRecord(cloud.settings.release),
  })),

  'GET /downloads/manifest': open(({ cloud }) => {
    const release = asRecord(cloud.settings.release);
    const entry = (channel: string) => (release.version ? { ...release, channel } : undefined);
    return { production: entry('production'), preview: entry('preview'), _meta: { generatedAt: cloud.nowIso() } };
  }),
};
