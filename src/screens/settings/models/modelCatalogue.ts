import { CAPABILITY_KEYS, type SwitchKey } from '@/plugins/capabilities'

export interface Model {
  id: string
  label: string
  /** Megabytes; 0 for what the device brings along. */
  sizeMb: number
  /** The switch of the accelerator that uses it. */
  feature: SwitchKey
  cellularSafe: boolean
  /** How it comes to the device. */
  downloader: string
  /** False where this build has no way to install it. */
  bundled?: boolean
  required_for: readonly string[]
  /** Handled like any model, and never listed. */
  __test_fixture?: true
}

const { MRZ, DOC_SCANNER, FACE_MATCH, TRANSLATE, ENTITY_EXTRACTION, SMART_REPLY } = CAPABILITY_KEYS

const translation = (id: string, language: string): Model => ({
  id,
  label: `Translate English <-> ${language}`,
  sizeMb: 30,
  feature: TRANSLATE,
  cellularSafe: false,
  downloader: 'mlkit-translate',
  bundled: false,
  required_for: ['feature 10 translation'],
})

const MODELS: readonly Model[] = [
  {
    id: 'mrz-latin',
    label: 'Passport MRZ (Latin script)',
    sizeMb: 7,
    feature: MRZ,
    cellularSafe: true,
    downloader: 'mlkit-text-recognition-latin',
    bundled: false,
    required_for: ['feature 01 MRZ', 'feature 05 unified scan'],
  },
  {
    id: 'doc-scanner',
    label: 'Document scanner',
    sizeMb: 0,
    feature: DOC_SCANNER,
    cellularSafe: true,
    downloader: 'play-services-builtin',
    required_for: ['feature 04'],
  },
  {
    id: 'face-detection',
    label: 'Face detection',
    sizeMb: 4,
    feature: FACE_MATCH,
    cellularSafe: true,
    downloader: 'mlkit-face-detection',
    bundled: false,
    required_for: ['feature 09'],
  },
  {
    id: 'face-embedding-facenet',
    label: 'Face-match embedding (FaceNet)',
    sizeMb: 4,
    feature: FACE_MATCH,
    cellularSafe: true,
    downloader: 'local-asset',
    required_for: ['feature 09'],
  },
  translation('translate-en-pt', 'Portuguese'),
  translation('translate-en-fr', 'French'),
  translation('translate-en-bem', 'Bemba'),
  {
    id: 'entity-extraction',
    label: 'Entity extraction (names, dates, addresses)',
    sizeMb: 15,
    feature: ENTITY_EXTRACTION,
    cellularSafe: false,
    downloader: 'mlkit-entity-extraction',
    bundled: false,
    required_for: ['feature 10 entity'],
  },
  {
    id: 'smart-reply',
    label: 'Smart reply',
    sizeMb: 0,
    feature: SMART_REPLY,
    cellularSafe: true,
    downloader: 'play-services-builtin',
    required_for: ['feature 10 smart reply'],
  },
  {
    id: '__test_install_fixture',
    label: 'Test fixture (installable)',
    sizeMb: 1,
    feature: MRZ,
    cellularSafe: true,
    downloader: 'test-fixture',
    bundled: true,
    required_for: [],
    __test_fixture: true,
  },
]

/** The recognition models that accelerators may need on the device. */
export const MODEL_CATALOG: ReadonlyMap<string, Model> = new Map(MODELS.map((model) => [model.id, model]))
