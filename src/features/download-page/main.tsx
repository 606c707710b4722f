// Stands beside the app as /download.html, with no database, session or service worker.
import '#ui/theme/base.css';
import { createRoot } from 'react-dom/client';
import { DownloadPage } from './download-page.tsx';

document.documentElement.dataset.theme = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
createRoot(document.body.appendChild(document.createElement('div'))).render(<DownloadPage />);
