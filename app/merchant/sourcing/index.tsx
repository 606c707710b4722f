export { SourcingBrowseScreen as default } from '#features/merchant/sourcing/browse-screen.tsx';
