export { UnitsDemoScreen as default } from '#features/catalog/units/units-demo-screen.tsx';
