export { SoldOutsideListingScreen as default } from '#features/reports/library/sold-outside-listing-screen.tsx';
