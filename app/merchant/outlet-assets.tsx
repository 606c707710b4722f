export { OutletAssets as default } from '#features/merchant/assets/outlet-assets-screen.tsx';
