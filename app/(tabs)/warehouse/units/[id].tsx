export { ProductUnitSettingsScreen as default } from '#features/warehouse/units/unit-settings-screen.tsx';
