export { ReturnsScreen as default } from '#features/bayloft/returns-screen.tsx';
