export { TillPreviewScreen as default } from '#features/partners/till-preview-screen.tsx';
