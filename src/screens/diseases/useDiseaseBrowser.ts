import { computed, ref, shallowRef } from 'vue'
import { EXPOSURES } from '@/intelligence/exposures/exposureCatalogue'
import { diseaseList, exposureEntries, type DiseaseEntry, type ExposureEntry } from './browserData'
import { filterDiseases, type ChipId } from './diseaseFilter'

/** One sheet has to be gone before the next one comes. */
const HAND_OVER_MS = 150

export type ListTab = 'diseases' | 'exposures' | 'overrides'

export function useDiseaseBrowser() {
  const listTab = ref<ListTab>('diseases')
  const searchText = ref('')
  const activeChip = ref<ChipId | null>(null)
  const selectedDisease = shallowRef<DiseaseEntry | null>(null)
  const selectedExposure = shallowRef<ExposureEntry | null>(null)

  const shownDiseases = computed(() => filterDiseases(diseaseList, activeChip.value, searchText.value))

  function toggleChip(id: ChipId): void {
    activeChip.value = activeChip.value === id ? null : id
  }

  function openDiseaseDetail(record: DiseaseEntry): void {
    selectedDisease.value = record
  }

  function openExposureDetail(exposure: ExposureEntry): void {
    selectedExposure.value = exposure
  }

  /** Questions also name retired diseases, which have no page. */
  function openDiseaseFromExposure(id: string): void {
    const record = diseaseList.find((disease) => disease.id === id)
    if (!record) return
    selectedExposure.value = null
    setTimeout(() => openDiseaseDetail(record), HAND_OVER_MS)
  }

  return {
    exposureList: exposureEntries(EXPOSURES.getAll()),
    listTab,
    searchText,
    activeChip,
    selectedDisease,
    selectedExposure,
    shownDiseases,
    toggleChip,
    openDiseaseDetail,
    openExposureDetail,
    openDiseaseFromExposure,
  }
}
