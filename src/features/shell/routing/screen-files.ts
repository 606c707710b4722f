import { addIcons, laterIcons } from '#ui/index.ts';
import type { RouteComponent } from './route-table.ts';

addIcons(laterIcons);

const files = import.meta.glob<{ default: RouteComponent }>(['/app/**/*.tsx', '!/app/_layout.tsx']);

export const loadScreen = (file: string) => files[file]?.() ?? Promise.reject(new Error(`No screen in ${file}`));
