import { useAppSettingsStore } from '#stores/app-settings-store.ts';
import { followAppearance } from '#ui/theme/appearance.ts';

/** The one place where the rooms are wired together. Runs once, before the first screen. */
export function wireApp(): void {
  followAppearance(useAppSettingsStore);
}
