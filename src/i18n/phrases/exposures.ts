import type { Phrases } from './phrases'

/** Exposure questions: their groups and codes. */
export const exposures: Phrases = {
  'Travel & Geographic Risk': {
    fr: 'Voyage et risque géographique',
    pt: 'Viagem e risco geográfico',
    zh: '旅行与地域风险',
  },
  'Person-to-Person Contact (Including Body Fluid & Burial)': {
    fr: 'Contact interhumain (y compris liquides corporels et inhumation)',
    pt: 'Contacto entre pessoas (incluindo fluidos corporais e funerais)',
    zh: '人际接触（包括体液和丧葬接触）',
  },
  'Healthcare Setting': { fr: 'Établissement de santé', pt: 'Unidade de saúde', zh: '医疗机构' },
  'Animal & Wildlife Contact': {
    fr: 'Contact avec des animaux et la faune sauvage',
    pt: 'Contacto com animais e fauna selvagem',
    zh: '动物及野生动物接触',
  },
  'Food & Water': { fr: 'Aliments et eau', pt: 'Alimentos e água', zh: '食物与饮水' },
  'Vector (Mosquito, Tick, Flea)': {
    fr: 'Vecteurs (moustiques, tiques, puces)',
    pt: 'Vetores (mosquitos, carraças, pulgas)',
    zh: '病媒（蚊、蜱、蚤）',
  },
  'Occupational Exposure': { fr: 'Exposition professionnelle', pt: 'Exposição profissional', zh: '职业暴露' },
  'Mass Gatherings & Community': {
    fr: 'Rassemblements de masse et communauté',
    pt: 'Eventos de massas e comunidade',
    zh: '大型集会与社区',
  },
  'Environmental & Aerosol': {
    fr: 'Environnement et aérosols',
    pt: 'Ambiente e aerossóis',
    zh: '环境与气溶胶',
  },
  'Vaccination Status': { fr: 'Statut vaccinal', pt: 'Estado vacinal', zh: '疫苗接种情况' },
  CONTACT_PERSON_INFECTIOUS: {
    fr: 'Contact avec une personne malade ou cas confirmé',
    pt: 'Contacto com pessoa infetada ou caso confirmado',
    zh: '接触患病者或确诊病例',
  },
  GEOGRAPHIC_OUTBREAK_EXPOSURE: {
    fr: 'Séjour ou résidence dans une zone d’épidémie en cours',
    pt: 'Estadia ou residência em zona com surto ativo',
    zh: '曾到过或居住在疫情发生地区',
  },
  CONTACT_RASH_CASE: {
    fr: 'Contact avec une personne présentant une éruption cutanée',
    pt: 'Contacto com pessoa com erupção cutânea',
    zh: '接触有皮疹的人员',
  },
  CONTACT_BODY_FLUIDS: {
    fr: 'Contact avec du sang ou des liquides corporels',
    pt: 'Contacto com sangue ou fluidos corporais',
    zh: '接触血液或体液',
  },
  CONTACT_DEAD_BODY: {
    fr: 'Contact avec un cadavre ou participation à des funérailles',
    pt: 'Contacto com um cadáver ou participação num funeral',
    zh: '接触遗体或参加丧葬活动',
  },
  HEALTHCARE_EXPOSURE: {
    fr: 'Hospitalisation, visite ou travail dans un établissement de santé',
    pt: 'Internamento, visita ou trabalho numa unidade de saúde',
    zh: '曾在医疗机构就诊、探访或工作',
  },
  LABORATORY_EXPOSURE: {
    fr: 'Travail en laboratoire avec du matériel infectieux',
    pt: 'Trabalho em laboratório com material infecioso',
    zh: '在实验室处理感染性材料',
  },
  ANIMAL_LIVESTOCK_DOMESTIC: {
    fr: 'Contact avec du bétail, des volailles ou des animaux domestiques',
    pt: 'Contacto com gado, aves de criação ou animais domésticos',
    zh: '接触牲畜、家禽或家养动物',
  },
  ANIMAL_EXPOSURE_WILDLIFE: {
    fr: 'Contact avec des animaux sauvages, de la viande de brousse ou des chauves-souris',
    pt: 'Contacto com animais selvagens, carne de caça ou morcegos',
    zh: '接触野生动物、野味或蝙蝠',
  },
  ANIMAL_BITE_SCRATCH: {
    fr: 'Morsure, griffure ou léchage par un animal',
    pt: 'Mordedura, arranhão ou lambedura de um animal',
    zh: '被动物咬伤、抓伤或舔舐伤口',
  },
  RODENT_EXPOSURE: {
    fr: 'Contact avec des rongeurs ou leurs déjections',
    pt: 'Contacto com roedores ou os seus excrementos',
    zh: '接触鼠类或其排泄物',
  },
  UNSAFE_FOOD_WATER: {
    fr: 'Consommation d’aliments ou d’eau potentiellement contaminés',
    pt: 'Consumo de alimentos ou água possivelmente contaminados',
    zh: '食用或饮用可能受污染的食物或水',
  },
  RAW_MEAT_BLOOD: {
    fr: 'Contact avec de la viande crue ou du sang d’animal, ou leur consommation',
    pt: 'Contacto com carne crua ou sangue de animal, ou o seu consumo',
    zh: '接触或食用生肉或动物血液',
  },
  VECTOR_MOSQUITO: { fr: 'Piqûres de moustiques', pt: 'Picadas de mosquitos', zh: '蚊虫叮咬' },
  VECTOR_TICK: {
    fr: 'Piqûre de tique ou séjour dans une zone à tiques',
    pt: 'Picada de carraça ou permanência em zona de carraças',
    zh: '蜱虫叮咬或到过有蜱虫的地区',
  },
  VECTOR_FLEA: {
    fr: 'Piqûres de puces ou contact avec des animaux infestés',
    pt: 'Picadas de pulgas ou contacto com animais infestados',
    zh: '跳蚤叮咬或接触有跳蚤的动物',
  },
  ABATTOIR_FARM_WORK: {
    fr: 'Travail en abattoir, à la ferme ou avec des produits d’origine animale',
    pt: 'Trabalho em matadouro, exploração agropecuária ou com produtos de origem animal',
    zh: '在屠宰场、农场工作或加工动物产品',
  },
  MASS_GATHERING_PILGRIMAGE: {
    fr: 'Participation à un rassemblement de masse ou à un pèlerinage',
    pt: 'Participação num evento de massas ou numa peregrinação',
    zh: '参加大型集会或朝圣',
  },
  UNVACCINATED: { fr: 'Statut vaccinal', pt: 'Estado vacinal', zh: '疫苗接种情况' },
}
