/**
 * Stops the making of an installer unless the cloud, the update feed and the download site have
 * full web addresses. All that is missing goes into one error, so a single run names everything.
 * Run by itself, it checks the environment and exits with 1 on a fault.
 */
type Settings = Record<string, string | undefined>;

/**
 * A relative address such as "/api" doesn't parse and gives '', which fails each check below.
 */
const protocolOf = (address: string | undefined): string => URL.parse(address ?? '')?.protocol ?? '';

/** An installer keeps its addresses for good: without them the till could neither sign in nor be mended by an update. */
export function assertReleaseAddresses(settings: Settings): void {
  const { API_URL, VITE_API_ENDPOINT, DESKTOP_UPDATE_URL, VITE_UPDATE_CHANNEL = 'production' } = settings;
  const site = VITE_UPDATE_CHANNEL === 'production' ? 'VITE_DOWNLOAD_HOST' : 'VITE_PREVIEW_DOWNLOAD_HOST';
  const missing = [
    !/^https?:$/.test(protocolOf(API_URL || VITE_API_ENDPOINT)) &&
      'Set API_URL to the address of the cloud, or the till cannot sign in.',
    protocolOf(DESKTOP_UPDATE_URL) !== 'https:' &&
      'Set DESKTOP_UPDATE_URL to the HTTPS address of the release feed, or the till cannot update.',
    protocolOf(settings[site]) !== 'https:' &&
      `Set ${site} to the HTTPS address of the site with the download page, or a till that must be installed anew finds none.`,
  ].filter(Boolean);
  if (missing.length > 0) throw new Error(['No installer was made.', ...missing].join('\n'));
}

if (import.meta.main) {
  try {
    assertReleaseAddresses(process.env);
  } catch (error) {
    console.error((error as Error).message);
    process.exit(1);
  }
}
