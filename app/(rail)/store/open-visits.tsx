export { StoreOpenVisitsPanel as default } from '#features/field/oversight/open-visits-panel.tsx';
