export { StoreSelectionScreen as default } from '#features/outlets/selection/store-selection-screen.tsx';
