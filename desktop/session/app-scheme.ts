/*
 * Serves the built pages under the `app` scheme. `registerAppScheme` declares the scheme's
 * privileges first; `serveAppScheme` then answers each request with a file found by `findPageFile`
 * and adds a content policy.
 */
import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { net, protocol } from 'electron';
import { PAGES_FOLDER } from '../environment.ts';
import { appPolicy, readApiUrl, STATIC_PAGE_POLICY } from './content-policy.ts';
import { findPageFile } from './page-files.ts';

const isStaticPage = (file: string) => file.endsWith('.html') && basename(file) !== 'index.html';

/** Must run before the app is ready. */
export function registerAppScheme(): void {
  protocol.registerSchemesAsPrivileged([
    {
      scheme: 'app',
      privileges: { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true, stream: true },
    },
  ]);
}

export function serveAppScheme(): void {
  // Read once, so a changed `config.js` counts only after the next start.
  const policy = appPolicy(readApiUrl(join(PAGES_FOLDER, 'config.js')));
  protocol.handle('app', async (request) => {
    const file = await findPageFile(PAGES_FOLDER, request.url);
    if (!file) return new Response('Not found', { status: 404 });
    const { body, headers: fileHeaders } = await net.fetch(pathToFileURL(file).href);
    // Set here, not by the session's header rule, so that no file can leave without it.
    const headers = new Headers(fileHeaders);
    // HTML files other than `index.html` get the policy that permits inline scripts; everything
    // else gets the app's.
    headers.set('Content-Security-Policy', isStaticPage(file) ? STATIC_PAGE_POLICY : policy);
    return new Response(body, { headers });
  });
}
