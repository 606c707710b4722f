// Pages that stand beside the app at the web root. They are built by themselves, so that they share no script with it,
// and the service worker neither caches them nor answers for them.
import { writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import react from '@vitejs/plugin-react';
import { build, type Plugin, type Rolldown } from 'vite';
import { licencesPlugin } from '../licences/licences-plugin.ts';
import { pageAt } from './built-pages.ts';

const designPage = (id: string, title: string) => ({ id, title, entry: `mockups/${id}/main.tsx` });

/**
 * The id is at once the key of the build's input, the name of the HTML file and the address on the
 * development server. Titles go into the HTML as they are, hence the &amp; in them.
 */
const PAGES = [
  { id: 'download', title: 'Download Tavo POS', entry: 'src/features/download-page/main.tsx' },
  designPage('gemini_product', 'Gemini Redesigned Pricing &amp; UoM Experience | Tavo POS'),
  designPage('glm_product', 'GLM — Product create + Pricing/UoM redesign'),
  designPage('grok_product', 'grok_product — Create product pricing mock'),
  designPage('kimi_product', 'kimi_product — Create product · Pricing &amp; units (concept mock)'),
  designPage('opus_product', 'Tavo product setup | Opus review mock'),
  designPage('sol_product', 'Tavo POS — Product pricing concept'),
];

const pageHtml = (title: string, script: string, styles: string[] = []) => `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1" />
    <title>${title}</title>
    <script src="stand-ins.js"></script>
    <script src="config.js"></script>
    <script src="config-fallback.js"></script>
    <link rel="icon" href="/icon-192.png" />
    ${styles.map((file) => `<link rel="stylesheet" href="/${file}" />`).join('')}
    <script type="module" src="/${script}"></script>
  </head>
  <body></body>
</html>
`;

async function buildPages(outDir: string): Promise<void> {
  const input = Object.fromEntries(PAGES.map(({ id, entry }) => [id, resolve(entry)]));
  // No configuration file is loaded, so the app's own plugins don't take part. The output
  // directory already holds the app, therefore it is not emptied, and public files are not copied
  // a second time.
  const { output } = (await build({
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    plugins: [react(), licencesPlugin()],
    build: { outDir, emptyOutDir: false, assetsDir: 'side', rolldownOptions: { input } },
  })) as Rolldown.RolldownOutput;
  const chunks = output.filter((file) => file.type === 'chunk');
  // What is shared comes first, so that a page's own sheet has the last word.
  const stylesOf = (fileName: string): string[] =>
    chunks
      .filter((chunk) => chunk.fileName === fileName)
      .flatMap(({ imports, viteMetadata }) => [...imports.flatMap(stylesOf), ...(viteMetadata?.importedCss ?? [])]);
  for (const { id, title } of PAGES) {
    // The keys of the input become the names of the entry chunks, which is how a page finds its
    // script.
    const script = chunks.find(({ name, isEntry }) => isEntry && name === id)?.fileName;
    if (!script) throw new Error(`The page ${id} was not built`);
    // A sheet reached over two imports is linked once, at its first place. A page with own.css
    // that imports a chunk with shared.css links shared.css, then own.css.
    writeFileSync(join(outDir, `${id}.html`), pageHtml(title, script, [...new Set(stylesOf(script))]));
  }
}

/**
 * In a build, writeBundle remembers where the app went and closeBundle then builds the side pages
 * into the same directory. If nothing was written, outDir stays undefined and no page is built. On
 * the development server the middleware answers instead, straight from the sources.
 */
export function sidePagesPlugin(): Plugin {
  let outDir: string | undefined;
  return {
    name: 'side-pages',
    configureServer(server) {
      server.middlewares.use(async ({ url = '' }, response, next) => {
        // The query is cut off before the comparison, so "/download.html?x=1" is looked up as
        // "/download.html". Other addresses go on to the next handler.
        const page = PAGES.find(({ id }) => pageAt(url.split('?')[0] ?? '') === `/${id}.html`);
        if (!page) return next();
        response.setHeader('Content-Type', 'text/html');
        // The script here is the source entry, not a built chunk; transformIndexHtml adds what
        // Vite needs for hot reload.
        response.end(await server.transformIndexHtml(url, pageHtml(page.title, page.entry)));
      });
    },
    writeBundle({ dir }) {
      outDir = dir;
    },
    // After the service worker has been told the files of the app.
    closeBundle: () => (outDir ? buildPages(outDir) : undefined),
  };
}
