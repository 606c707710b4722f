export { BuyerInstitutionsScreen as default } from '#features/merchant/institutions/institutions-screen.tsx';
