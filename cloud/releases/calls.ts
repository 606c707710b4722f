/*
 * Describes the calls about releases, keyed by method and path: what they take, reply and refuse.
 * `releaseRoutes` joins this table with the handlers, so a key here and its handler there belong
 * together. `satisfies` checks the table but keeps its exact keys and shapes for the types.
 */
import {
  anything,
  type CallShapes,
  file,
  flag,
  integer,
  leftAlone,
  maybe,
  note,
  oneOf,
  text,
  time,
} from '../contract/words.ts';

/**
 * Only `version` is required. `GET /version` spreads these fields and then replaces
 * `minSupportedVersion` with a required one, so there the spread has to stay in front.
 */
const RELEASE = {
  version: text,
  runtimeVersion: maybe(text),
  buildNumber: maybe(text),
  buildDate: maybe(text),
  releaseNotes: maybe(text),
  minSupportedVersion: maybe(text),
  apkUrl: maybe(text),
  apkSize: maybe(integer),
  requiresReinstall: maybe(flag),
  channel: maybe(oneOf('production', 'preview')),
};

const NOT_PUBLISHED = { 404: 'None is published.' };

const app = maybe({ version: text });

/**
 * A channel is missing while the release has no version, and an app is missing while its installer
 * isn't in the releases folder.
 */
const channel = maybe({ version: text, apps: { android: app, windows: app, mac: app, linux: app } });

/**
 * No handler reads `t`; it is listed so that a caller may send it.
 */
const againstCaches = leftAlone({ t: note(maybe(text), 'the time, so that no cache answers') });

export const releaseCalls = {
  'GET /version': {
    about: "The release policy. Without anything newer it names the client's own version, and 0.0.0 as the lowest.",
    query: { clientVersion: maybe(text), ...againstCaches },
    reply: {
      ...RELEASE,
      minSupportedVersion: text,
      forceUpdate: note(flag, 'nobody goes on without it'),
      metadata: maybe(anything),
    },
  },
  'GET /downloads/manifest': {
    about: 'Pages ask for it as `/api/downloads/manifest`.',
    query: againstCaches,
    reply: { production: maybe(RELEASE), preview: maybe(RELEASE), _meta: { generatedAt: time } },
  },
  'GET /downloads/android': {
    about: 'The package, in parts too, by `Range`. HEAD tells its size.',
    reply: file('application/vnd.android.package-archive'),
    refuses: NOT_PUBLISHED,
  },
  'GET /downloads/desktop-host': {
    about: 'The installer, likewise.',
    query: { os: oneOf('win', 'mac', 'linux') },
    reply: file('application/octet-stream'),
    refuses: NOT_PUBLISHED,
  },
  'GET /download': { about: 'Leads to the page from which people install the app.', reply: file('text/html') },
  'GET /releases/downloads.json': {
    about: 'What there is to install.',
    query: againstCaches,
    reply: { channels: { production: channel, staging: channel } },
  },
} satisfies CallShapes;
