import { createHooks } from '#lib/hooks.ts';

interface AlertButton {
  text: string;
  style?: 'cancel';
  onPress?: () => void;
}

export const platformHooks = createHooks({
  /** The back-office staff token while the page is embedded in the console. */
  getOdStaffToken: (): string | null => null,
  showAlert: (_title: string, _message: string, _buttons?: AlertButton[]): void => {},
});
