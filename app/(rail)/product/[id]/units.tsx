export { UnitsScreen as default } from '#features/catalog/units/units-screen.tsx';
