export { RecommendedDeletesScreen as default } from '#features/customers/recommended-deletes/recommended-deletes-screen.tsx';
