import type { RequestListener } from 'node:http';
import { configScript } from './config-script.ts';

/** Not "localhost" itself, on which the pages switch their service worker off. */
export const localAddress = (port: number): string => `http://pos.localhost:${port}`;

/** Points the pages at the cloud that stands on their own address, whatever their build was configured for. */
export function withLocalConfig(pages: RequestListener): RequestListener {
  return (request, response) => {
    if (request.url !== '/config.js') return pages(request, response);
    response.writeHead(200, { 'Content-Type': 'text/javascript', 'Cache-Control': 'no-cache' });
    const API_URL = `http://${request.headers.host}/api`;
    response.end(
      configScript({
        GEOCODER_URL: `${API_URL}/geocoder`,
        TILE_URL: `${API_URL}/tiles/{z}/{x}/{y}.png`,
        ...process.env,
        API_URL,
      }),
    );
  };
}
