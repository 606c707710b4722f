// What is published. With no `release` in the settings, every client is told that it is the newest.
import { asRecord } from '#lib/values.ts';
import { described, open } from '../core/call.ts';
import { releaseCalls } from './calls.ts';
import { installer, publishedApps } from './installers.ts';

/**
 * In `GET /version` the settings are spread last, so whatever they hold replaces the defaults
 * above them.
 */
export const releaseRoutes = described(releaseCalls, {
  'GET /version': open(({ cloud, query }) => ({
    version: query.clientVersion ?? '0.0.0',
    minSupportedVersion: '0.0.0',
    forceUpdate: false,
    ...asRecord(cloud.settings.release),
  })),

  'GET /downloads/manifest': open(({ cloud }) => {
    const release = asRecord(cloud.settings.release);
    // Both channels carry the same release and differ in `channel` alone. Without a version there
    // is no entry for either.
    const entry = (channel: string) => (release.version ? { ...release, channel } : undefined);
    return { production: entry('production'), preview: entry('preview'), _meta: { generatedAt: cloud.nowIso() } };
  }),

  'GET /downloads/android': open((call) => installer(call, 'android')),

  'GET /downloads/desktop-host': open((call) => installer(call, call.query.os)),

  'GET /download': open(() => new Response(null, { status: 302, headers: { Location: '/download.html' } })),

  'GET /releases/downloads.json': open(({ cloud }) => {
    // The settings give the version and the folder decides which apps are listed. Without a
    // version no channel is named, even if installers lie there.
    const { version } = asRecord(cloud.settings.release);
    const apps = Object.fromEntries(publishedApps(cloud).map((app) => [app, { version }]));
    return { channels: version ? { production: { version, apps }, staging: { version, apps } } : {} };
  }),
});
