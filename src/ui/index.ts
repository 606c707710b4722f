export {
  type ActionSheetButton,
  confirm,
  hideActionSheet,
  showActionSheet,
  showAlert,
  showError,
  showInfo,
} from '#platform/alerts.ts';
export * from '#platform/toast.ts';
export * from './controls/badge.tsx';
export * from './controls/banner.tsx';
export * from './controls/button.tsx';
export * from './controls/chip.tsx';
export * from './controls/choices.tsx';
export * from './controls/icon.tsx';
export * from './controls/icon-button.tsx';
export * from './controls/key-hint.tsx';
export * from './controls/option.ts';
export * from './controls/progress.tsx';
export * from './controls/segmented.tsx';
export * from './controls/tabs.tsx';
export * from './controls/tavo-wordmark.tsx';
export * from './controls/text.tsx';
export * from './controls/theme-toggle.tsx';
export * from './controls/toggles.tsx';
export * from './cx.ts';
export * from './fields/date-field.tsx';
export { Field, type FieldProps } from './fields/field.tsx';
export * from './fields/file-field.tsx';
export * from './fields/interval-select.tsx';
export * from './fields/key-click.ts';
export * from './fields/keypad.tsx';
export * from './fields/number-field.tsx';
export * from './fields/passcode.tsx';
export * from './fields/phone-field.tsx';
export * from './fields/quantity-stepper.tsx';
export * from './fields/search-field.tsx';
export * from './fields/searchable-select.tsx';
export * from './fields/select-field.tsx';
export * from './fields/slider.tsx';
export * from './fields/tag-field.tsx';
export * from './fields/text-field.tsx';
export { applyKeypadKey } from './fields/typed-number.ts';
export * from './hooks/use-responsive.ts';
export * from './overlays/action-sheet.tsx';
export * from './overlays/anchored-menu.tsx';
export * from './overlays/confirm-modal.tsx';
export { hasOpenLayer } from './overlays/layers.ts';
export * from './overlays/modal.tsx';
export * from './overlays/popover.tsx';
export * from './overlays/sheet.tsx';
export * from './overlays/toast.tsx';
export * from './overlays/tooltip.tsx';
export * from './overlays/use-modal-dismiss-controls.ts';
export * from './theme/breakpoints.ts';
export * from './theme/fonts.ts';
export * from './theme/status-tones.ts';
export * from './theme/text-size.ts';
export * from './theme/theme-store.ts';
export * from './theme/tones.ts';
