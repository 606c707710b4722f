export { PartnerDetailScreen as default } from '#features/partners/partner-detail-screen.tsx';
