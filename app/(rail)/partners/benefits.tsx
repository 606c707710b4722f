export { BenefitsScreen as default } from '#features/partners/partners-list-screen.tsx';
