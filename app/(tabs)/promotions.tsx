export { PromotionsScreen as default } from '#features/marketplace/promotions/promotions-screen.tsx';
