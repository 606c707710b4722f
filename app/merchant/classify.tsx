export { ClassifyProducts as default } from '#features/merchant/catalog/classify/classify-screen.tsx';
