import { unhungHooks } from '#lib/hooks.ts';

// Loaded here, so that the hooks of a room that is fetched on demand are known at start too.
import.meta.glob('../{db,platform,services,ui}/**/hooks.ts', { eager: true });

/** A till without, say, its read-only guard would go on selling and nobody would notice. */
export function assertHooksHung(): void {
  const missing = unhungHooks();
  if (missing.length > 0) throw new Error(`Nothing in src/start/ hangs these hooks: ${missing.join(', ')}`);
}
