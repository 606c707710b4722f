export { FieldMerchandisingGalleryScreen as default } from '#features/field/photos/gallery-screen.tsx';
