export { AssetHubScreen as default } from '#features/merchant/assets/asset-hub-screen.tsx';
