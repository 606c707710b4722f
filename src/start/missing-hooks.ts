import { unhungHooks } from '#lib/hooks.ts';

// Loaded here, so that the hooks of a room that is fetched on demand are known at start too.
import.meta.glob('../{db,platform,services,ui}/**/hooks.ts', { eager: true });

/** Hooks whose provider is not built yet. Whoever builds one hangs it, or imports it plainly, and takes it off. */
export const AWAITED_HOOKS: string[] = [];

/** A till without, say, its read-only guard would go on selling and nobody would notice. */
export function assertHooksHung(): void {
  const missing = unhungHooks().filter((name) => !AWAITED_HOOKS.includes(name));
  if (missing.length > 0) throw new Error(`Nothing in src/start/ hangs these hooks: ${missing.join(', ')}`);
}
