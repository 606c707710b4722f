export { SwitchStoreScreen as default } from '#features/outlets/selection/store-selection-screen.tsx';
