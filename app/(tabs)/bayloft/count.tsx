export { PhysicalCountScreen as default } from '#features/bayloft/count/physical-count-screen.tsx';
