import type { RequestListener } from 'node:http';
import { extname } from 'node:path';
import { getRequestListener } from '@hono/node-server';
import { serveStatic } from '@hono/node-server/serve-static';
import { Hono } from 'hono';
import { compress } from 'hono/compress';
import { etag } from 'hono/etag';
import { siteHeaders } from './site-headers.ts';

/** The app knows the download page without its ending. */
export const pageAt = (path: string): string => (path === '/download' ? '/download.html' : path);

/** Serves a build. A path that names no file is a route of the app and gets the start page. */
export function builtPages(root: string, consoleOrigins = process.env.VITE_CONSOLE_ORIGINS): RequestListener {
  const headers = Object.entries(siteHeaders({ consoleOrigins, isLocal: true }));
  const startPage = serveStatic({ root, path: 'index.html', precompressed: true });
  const app = new Hono()
    .use(compress())
    .use(etag())
    .use((c, next) => {
      c.header('Cache-Control', c.req.path.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache');
      for (const [name, value] of headers) c.header(name, value);
      return next();
    })
    .use(serveStatic({ root, rewriteRequestPath: pageAt, precompressed: true }))
    .get('*', (c, next) => (extname(c.req.path) ? next() : startPage(c, next)))
    .notFound((c) => c.text('Not found', 404, { 'Cache-Control': 'no-store' }));
  return getRequestListener(app.fetch);
}
