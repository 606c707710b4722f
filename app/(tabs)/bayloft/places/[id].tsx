export { PlaceDetailScreen as default } from '#features/bayloft/stock/place-detail-screen.tsx';
