/*
 * Shows the public download page: the Android package, the desktop installers and the way into the
 * web app. The page loads the published versions once, showing a spinner until they arrive or a
 * request to refresh if that fails. The loaded result then decides what is offered, and anything
 * listed in `missing` gets no link. The web app link is there in each loaded case, and becomes the
 * main one when the chosen channel has no package.
 */
import { useEffect, useState } from 'react';
import { attemptSync } from '#lib/attempt.ts';
import { qrDataUrl } from '#lib/qr.ts';
import { Spinner } from '#ui/controls/progress.tsx';
import banner from './banner.png';
import styles from './download-page.module.css';
import logo from './logo.png';
import {
  type Channel,
  fixedChannel,
  INSTALLERS,
  installerUrl,
  loadPublishedVersions,
  type PublishedVersions,
} from './published-versions.ts';

/**
 * In characters: notes of 140 are cut to the first 100 and get "...", while notes of exactly 100
 * are shown whole.
 */
const NOTES_LENGTH = 100;
const QR_SIZE = 80;

const CHANNELS = {
  production: { name: 'Stable', label: 'Download for Android' },
  preview: { name: 'Preview / Beta', label: 'Download Preview' },
};

/**
 * Drawn inline, so it needs no request of its own. The encoding matters: a bare "#" in the colours
 * would end the data address early.
 */
const PLACEHOLDER = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="400" height="300"><rect width="400" height="300" fill="#eef0f8"/><text x="200" y="155" text-anchor="middle" font-family="sans-serif" fill="#606778">Ald banner.png</text></svg>',
)}`;

/**
 * An unknown version is an empty string, which React renders as nothing, so no lone "v" appears.
 */
const VersionTag = ({ version }: { version: string }) => version && <span className={styles.tag}>v{version}</span>;

const WebApp = ({ isMain }: { isMain: boolean }) => (
  <>
    {!isMain && <h2>In your browser</h2>}
    <a className={isMain ? styles.main : styles.link} href="/">
      Open Tavo POS
    </a>
    <p className={styles.notes}>
      To install it, choose “Install app” in the browser’s menu, or on a phone “Add to Home screen”. It works without a
      network too.
    </p>
  </>
);

function Downloads({ versionsData, desktopHostVersions, missing }: PublishedVersions) {
  // When the address fixes the channel, the switch below is not rendered and this first choice
  // stays.
  const fixed = fixedChannel(location);
  const [currentChannel, setChannel] = useState<Channel>(fixed ?? 'production');
  const { version, apkUrl, releaseNotes, requiresReinstall } = versionsData[currentChannel];
  // Windows falls back to the version of the chosen channel, so its tag can change with the
  // switch. The Mac and Linux tags stay empty when unknown.
  const desktop = { ...desktopHostVersions, windows: desktopHostVersions.windows || version };
  const hasPackage = !missing.includes(apkUrl);
  // Looks at both channels, not just the chosen one. If only the stable package exists, a visitor
  // who switched to preview sees no Android link but still has the switch to go back.
  const hasAnyPackage = Object.values(versionsData).some((release) => !missing.includes(release.apkUrl));
  const installers = INSTALLERS.filter(({ os }) => !missing.includes(installerUrl(os)));
  // A phone that scans the code needs a full address, and `apkUrl` is only a path on this site. If
  // the code cannot be drawn, the link stands alone.
  const qr = attemptSync('[download] No QR code', () => qrDataUrl(location.origin + apkUrl, QR_SIZE));
  return (
    <div className={styles.downloads} data-channel={currentChannel}>
      {!fixed && hasAnyPackage && (
        <div className={styles.channels}>
          {(['production', 'preview'] as const).map((channel) => (
            <button
              key={channel}
              type="button"
              aria-pressed={channel === currentChannel}
              onClick={() => setChannel(channel)}
            >
              {CHANNELS[channel].name}
            </button>
          ))}
        </div>
      )}
      {hasPackage && (
        <div className={styles.android}>
          <a className={styles.main} href={apkUrl}>
            {CHANNELS[currentChannel].label} <VersionTag version={version} />
          </a>
          {qr && <img className={styles.qr} src={qr} alt="QR code of the Android download" />}
        </div>
      )}
      {requiresReinstall && <p className={styles.warning}>Reinstall Required</p>}
      {releaseNotes && (
        <p className={styles.notes}>
          {releaseNotes.slice(0, NOTES_LENGTH)}
          {releaseNotes.length > NOTES_LENGTH && '...'}
        </p>
      )}
      {installers.length > 0 && (
        <>
          <h2>Tavo POS desktop app</h2>
          <div className={styles.installers}>
            {installers.map(({ app, os, name }) => (
              <a key={os} href={installerUrl(os)}>
                {name} <VersionTag version={desktop[app]} />
              </a>
            ))}
          </div>
        </>
      )}
      <WebApp isMain={!hasPackage} />
    </div>
  );
}

export function DownloadPage() {
  // Null means still loading; 'failed' is kept apart from it so that the spinner stops and the
  // text changes.
  const [published, setPublished] = useState<PublishedVersions | 'failed' | null>(null);
  // Starts as the bundled banner and changes to the placeholder if that image does not load.
  const [picture, setPicture] = useState(banner);
  useEffect(() => {
    loadPublishedVersions().then(setPublished, (error) => {
      console.error('[download] Could not load the versions', error);
      setPublished('failed');
    });
  }, []);

  return (
    <main className={styles.page}>
      <div className={styles.content}>
        <img className={styles.logo} src={logo} alt="Tavo POS" />
        <h1>
          Business Control,
          <br />
          Redefined.
        </h1>
        <p className={styles.subtitle}>
          Your complete offline-first POS solution. Manage inventory, sales, and customers in one place.
        </p>
        {published && published !== 'failed' ? (
          <Downloads {...published} />
        ) : (
          <p role="status" className={styles.loading}>
            {!published && <Spinner />}
            {published ? 'Unable to check versions. Please refresh.' : 'Checking latest version...'}
          </p>
        )}
      </div>
      <div className={styles.picture}>
        <img src={picture} alt="App Preview" onError={() => setPicture(PLACEHOLDER)} />
      </div>
    </main>
  );
}
