export { AddOutletScreen as default } from '#features/merchant/outlets/add/add-outlet-screen.tsx';
