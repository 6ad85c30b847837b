/* One file of the built program holds these three. */
export { ShopHub } from '@/passport/hub/ShopHub'
export { SosHub } from '@/passport/hub/SosHub'
export { VpnHub } from '@/passport/hub/VpnHub'
