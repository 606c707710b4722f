/*
 * Has the theme follow the settings store from start on.
 */
import { useAppSettingsStore } from '#state/app-settings-store.ts';
import { followAppearance } from '#ui/theme/appearance.ts';

export function wireAppearance(): void {
  followAppearance(useAppSettingsStore);
}
