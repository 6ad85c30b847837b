import { OwnPeopleMap } from '@/media/map/OwnPeopleMap'

/** Where one's people are. */
export const PeopleMap = () => <OwnPeopleMap variant="overlay" />
