// The till and its local cloud on one address: the build in dist/, or with --dev the sources with hot reload.
import type { RequestListener } from 'node:http';
import { startCloud } from '../cloud/server.ts';
import { printDemoSignIns } from './demo-sign-ins.ts';
import { builtPages } from './pages/built-pages.ts';
import { localAddress, withLocalConfig } from './pages/local-site.ts';

const isDev = process.argv.includes('--dev');
// Two ports, because the service worker of a build would go on answering for the sources.
const port = Number(process.env.PORT ?? (isDev ? 5173 : 8080));

async function livePages(): Promise<RequestListener> {
  const { createServer } = await import('vite');
  const { middlewares } = await createServer({ server: { middlewareMode: true } });
  return (request, response) => {
    // A worker that keeps nothing: cached sources would hide every edit.
    if (request.url === '/service-worker.js') response.writeHead(200, { 'Content-Type': 'text/javascript' }).end();
    else middlewares(request, response);
  };
}

const pages = isDev ? await livePages() : builtPages('dist');
const cloud = await startCloud({ port, seed: 'trading', fallback: withLocalConfig(pages) }).catch((error) => {
  if (error.code !== 'EADDRINUSE') throw error;
  console.error(`Port ${port} is taken. Stop what runs there, or name another one in PORT.`);
  process.exit(1);
});

console.log(`\nTavo POS is running at ${localAddress(cloud.port)}`);
if (isDev) console.log(`The kit is at ${localAddress(cloud.port)}/kit.html`);
console.log();
printDemoSignIns();
