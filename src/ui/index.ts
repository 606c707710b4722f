export {
  confirm,
  showActionSheet,
  showAlert,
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
export * from './controls/icon-disc.tsx';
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
export { amountOr, applyKeypadKey, groupTyped, typedMoney } from './fields/money-typing.ts';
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
export { moneyAsText, nanWhenRefused, numberAsText, useTypedNumber } from './fields/use-typed-number.ts';
export * from './figures/fit-text.tsx';
export * from './figures/fitting-money.tsx';
export * from './figures/metrics.tsx';
export * from './figures/money.tsx';
export * from './figures/page-stats.tsx';
export * from './forms/confirm-leave.ts';
export * from './forms/use-action.ts';
export * from './forms/use-form.ts';
export * from './hooks/late-press.ts';
export * from './hooks/reading-time.ts';
export * from './hooks/use-box-size.ts';
export * from './hooks/use-long-press.ts';
export * from './hooks/use-now.ts';
export * from './hooks/use-page-width.ts';
export * from './hooks/use-responsive.ts';
export * from './hooks/use-reveal.ts';
export * from './hooks/use-shown.ts';
export * from './hooks/use-tab-title.ts';
export * from './layout/action-rows.tsx';
export * from './layout/card.tsx';
export * from './layout/collapsible-section.tsx';
export * from './layout/empty-state.tsx';
export { useHasFooter } from './layout/footers.ts';
export * from './layout/form-screen.tsx';
export * from './layout/horizontal-strip.tsx';
export * from './layout/load-state.tsx';
export * from './layout/master-detail.tsx';
export * from './layout/offline-notice.tsx';
export * from './layout/page.tsx';
export * from './layout/page-header.tsx';
export * from './layout/page-header-actions.tsx';
export * from './layout/scroll-area.tsx';
export * from './layout/section.tsx';
export { PATTERN_B_MASTER_WIDTH, PATTERN_B_SPLIT_MIN } from './layout/split-share.ts';
export * from './layout/stack.tsx';
export * from './layout/steps.tsx';
export { useResizeDrag } from './layout/use-resize-drag.ts';
export * from './layout/wizard-frame.tsx';
export * from './layout/work-page.tsx';
export * from './lists/avatar.tsx';
export * from './lists/avatar-list-row.tsx';
export * from './lists/cell-input.tsx';
export * from './lists/column-picker.tsx';
export * from './lists/data-table.tsx';
export * from './lists/initials.ts';
export { InitialsDisc } from './lists/initials-disc.tsx';
export * from './lists/key-value.tsx';
export * from './lists/list-row.tsx';
export { Placeholder } from './lists/placeholder.tsx';
export * from './lists/product-image.tsx';
export * from './lists/reorder-list.tsx';
export * from './lists/spreadsheet-grid.tsx';
export { type Column, cellContent, DATE_TIME_PX } from './lists/table-columns.ts';
export type { Groups } from './lists/table-groups.ts';
export { VirtualGrid, VirtualList } from './lists/virtual-list.tsx';
export * from './overlays/action-sheet.tsx';
export * from './overlays/anchored-menu.tsx';
export * from './overlays/confirm-modal.tsx';
export { hasOpenLayer, isPageHeld, pageUncovered } from './overlays/layers.ts';
export * from './overlays/modal.tsx';
export * from './overlays/popover.tsx';
export * from './overlays/sheet.tsx';
export * from './overlays/toast.tsx';
export * from './overlays/tooltip.tsx';
export * from './overlays/use-modal-dismiss-controls.ts';
export { SCAN_MAX_GAP_MS } from './scanner/scan-reader.ts';
export {
  isTextBox,
  keysInRow,
  type ScanReceiver,
  scanTold,
  useScans,
  useUndoScan,
} from './scanner/scans.ts';
export * from './theme/breakpoints.ts';
export * from './theme/fonts.ts';
export * from './theme/status-tones.ts';
export * from './theme/text-size.ts';
export * from './theme/theme-store.ts';
export * from './theme/tones.ts';
