export { ProductMediaGalleryScreen as default } from '#features/merchant/catalog/gallery-screen.tsx';
