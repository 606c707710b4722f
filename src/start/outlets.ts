import { dbHooks } from '#db/hooks.ts';
import { isOutletLaunchActive } from '#stores/outlet-launch-store.ts';

export function wireOutlets(): void {
  dbHooks.hang({ isOutletLaunchActive });
}
