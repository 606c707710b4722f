export { FieldOwnReportsPanel as default } from '#features/field/own-reports/own-reports-panel.tsx';
