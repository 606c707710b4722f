/*
 * Wires the app, starts the boot without awaiting it, then draws the layout into `root`.
 */
import '#ui/theme/base.css';
import { createRoot } from 'react-dom/client';
import { boot } from '#features/shell/boot/boot.ts';
import RootLayout from '../app/_layout.tsx';
import { wireApp } from './start/index.ts';

wireApp();
void boot();

const root = document.getElementById('root');
if (root) createRoot(root).render(<RootLayout />);
